import { DriveResult } from "@/common/wire/results";

/** What the server sends in the place of a page that it doesn't have, or not yet. */
type PageReply = { readonly ret: number; readonly cgi: string; readonly url: string | undefined };

/** Nothing for any other text: a document may hold JSON, too. */
export function readReply(text: string): PageReply | undefined {
  let value: {
    readonly head?: { readonly ret?: number; readonly cgi?: string };
    readonly body?: { readonly url?: string };
  } | null;
  try {
    value = JSON.parse(text) as typeof value;
  } catch {
    return undefined;
  }
  if (typeof value?.head !== "object" || value.head === null) return undefined;
  const { ret = -1, cgi = "none" } = value.head;
  return { ret, cgi, url: value.body?.url };
}

const service = "vldiskpreviewlogicsvr";
const waiting: readonly number[] = [DriveResult.converting, DriveResult.waitingForConversion];

export const isStillConverting = ({ ret, cgi }: PageReply): boolean =>
  (ret === 0 && (cgi === `${service}/convert` || cgi === `${service}/preview`)) ||
  (waiting.includes(ret) && cgi === `${service}/viewfile`);

/** Where to look again. The server names a place of its own; another one's would not be the company's document. */
export function nextAddress({ url = "" }: PageReply, before: string, nowMs: number): string {
  const next = new URL(url || before, before);
  if (next.origin !== new URL(before).origin) throw new Error(`the page leads to ${next.origin}`);
  const { href } = next;
  return /&r=/.test(href) ? href.replace(/&r=[^&#]*/, `&r=${nowMs}`) : `${href}&r=${nowMs}`;
}
