/*
 * Connects to the browser that holds the documents' session, and finds in it the window whose
 * header shows a given name, polling until there is one.
 */
import type { Browser, Page } from "playwright-core";
import { expect } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { browserOf, type Nimbra } from "./nimbra";

export const documentsOf = ({ profile }: Nimbra): Promise<Browser> => browserOf(profile, LETTRIO_TYPE.SESSION_PARTITION);

/** Others wait, unseen, for the next documents. */
export async function documentNamed(browser: Browser, name: string): Promise<Page> {
  const find = async (): Promise<Page | undefined> => {
    for (const page of browser.contexts().flatMap((context) => context.pages())) {
      const header = page.frameLocator("iframe").locator("#header").getByText(name);
      // Visibility matters as much as the address, because a waiting window has the same address
      // and must not be taken for an opened one.
      if (page.url().endsWith("/document.html") && (await header.isVisible())) return page;
    }
    return undefined;
  };
  await expect.poll(find).toBeDefined();
  return (await find()) as Page;
}
