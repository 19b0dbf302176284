import type { Page } from "playwright-core";
import { test } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { rowOf } from "./filesOnView";
import { browserOf, pageNamed, startForTest } from "./nimbra";

/** As the debug menu does. */
const openInWindows = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const provides = (globalThis as any).document.querySelector("#app").__vue_app__._context.provides;
    const parts = Object.getOwnPropertySymbols(provides).map((key) => provides[key]);
    parts.find((part) => part?.state?.config).commit("updateOpenDocWithExternal", false);
  });

test("a click on a document opens it in a window of its own, signed in", async (context) => {
  const { mainWindow: page, control, profile } = await startForTest(context);
  const { vid } = await control.halyx();
  const spaceId = await control.addSpace(vid, "方案");
  await control.addFile(vid, spaceId, "计划", { kind: EntryType.kEntryWordV2 });
  await openInWindows(page);
  await page.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await rowOf(page, "计划").dblclick();
  const browser = await browserOf(profile, LETTRIO_TYPE.SESSION_PARTITION);
  const window = await pageNamed(browser, "document.html");
  await window.frameLocator("iframe").locator("#header").getByText("计划").waitFor();
});
