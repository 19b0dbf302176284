import { ownOrigin } from "@/common/ownOrigin";

/** () => void: sent by the page that stands for one that crashed again and again. */
export const retryChannel = "crashedPage:retry";

const crashedPage = `${ownOrigin}/crashed.html`;

export const isCrashedPage = (address: string): boolean => address.startsWith(crashedPage);

/** Takes the place of that page, and leaves it to the member when it is tried again. */
export const crashedPageFor = (address: string): string => `${crashedPage}#${addressBehind(address)}`;

/** Of the page that is meant: one from outside may have written what stands there. */
export function addressBehind(address: string): string {
  if (!isCrashedPage(address)) return address;
  const behind = address.slice(address.indexOf("#") + 1);
  return /^https?:/.test(behind) ? behind : `${ownOrigin}/`;
}
