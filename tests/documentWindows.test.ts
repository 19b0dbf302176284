import type { Browser, Page } from "playwright-core";
import { expect, test } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { rowOf } from "./filesOnView";
import { browserOf, startForTest } from "./nimbra";

/** As the debug menu does. */
const openInWindows = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const provides = (globalThis as any).document.querySelector("#app").__vue_app__._context.provides;
    const parts = Object.getOwnPropertySymbols(provides).map((key) => provides[key]);
    parts.find((part) => part?.state?.config).commit("updateOpenDocWithExternal", false);
  });

/** Others wait, unseen, for the next documents. */
async function documentNamed(browser: Browser, name: string): Promise<Page> {
  const find = async (): Promise<Page | undefined> => {
    for (const page of browser.contexts().flatMap((context) => context.pages())) {
      const header = page.frameLocator("iframe").locator("#header").getByText(name);
      if (page.url().endsWith("/document.html") && (await header.isVisible())) return page;
    }
    return undefined;
  };
  await expect.poll(find).toBeDefined();
  return (await find()) as Page;
}

test("a click on a document opens it in a window of its own, signed in, and the next one in the window that waits", async (context) => {
  const { mainWindow: page, control, profile } = await startForTest(context);
  const { vid } = await control.halyx();
  const spaceId = await control.addSpace(vid, "方案");
  for (const name of ["计划", "总结"]) await control.addFile(vid, spaceId, name, { kind: EntryType.kEntryWordV2 });
  await openInWindows(page);
  await page.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await rowOf(page, "计划").dblclick();
  const browser = await browserOf(profile, LETTRIO_TYPE.SESSION_PARTITION);
  await documentNamed(browser, "计划");
  const waiting = (): readonly string[] =>
    browser.contexts().flatMap((one) => one.pages().flatMap((holder) => holder.frames().map((frame) => frame.url())));
  await expect.poll(waiting).toContainEqual(expect.stringContaining("read_template?tpl_name=excel_desktop"));
  await rowOf(page, "总结").dblclick();
  await documentNamed(browser, "总结");
});
