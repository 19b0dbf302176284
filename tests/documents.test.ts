import type { FrameLocator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { documentIdOf } from "../standins/company/entryFacts";
import { rowOf } from "./filesOnView";
import { browserOf, leftProcesses, newProfile, pageNamed, startForTest, type Nimbra } from "./nimbra";

/** As the debug menu does. */
const openInWindows = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const provides = (globalThis as any).document.querySelector("#app").__vue_app__._context.provides;
    const parts = Object.getOwnPropertySymbols(provides).map((key) => provides[key]);
    parts.find((part) => part?.state?.config).commit("updateOpenDocWithExternal", false);
  });

async function openFromDrive({ mainWindow: page, profile }: Nimbra, name: string): Promise<FrameLocator> {
  await openInWindows(page);
  await page.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await rowOf(page, name).dblclick();
  const browser = await browserOf(profile, LETTRIO_TYPE.SESSION_PARTITION);
  return (await pageNamed(browser, "document.html")).frameLocator("iframe");
}

test("no word is lost when the server goes, nor when the program is killed before it is back", async (context) => {
  const host = await startForTest(context); // the servers live on with it
  const { control } = host;
  const profile = await newProfile();
  const first = await startForTest(context, { profile, join: host.profile });
  const { vid } = await first.control.halyx();
  const spaceId = await control.addSpace(vid, "方案");
  const fileId = await control.addFile(vid, spaceId, "计划", { kind: EntryType.kEntryWordV2 });
  const docId = documentIdOf(EntryType.kEntryWordV2, fileId.slice(fileId.lastIndexOf(".") + 1));
  const textOf = (document: FrameLocator) => document.locator("#content-container[contenteditable=plaintext-only]");

  const text = textOf(await openFromDrive(first, "计划"));
  await text.pressSequentially("一");
  await expect.poll(() => control.documentText(docId)).toBe("一");
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  await text.pressSequentially("二");
  await expect.poll(() => text.textContent()).toBe("一二");
  first.shell.kill("SIGKILL");
  await leftProcesses(profile);

  const again = await startForTest(context, { profile, join: host.profile });
  const found = textOf(await openFromDrive(again, "计划"));
  await expect.poll(() => found.textContent()).toBe("一二");
  await found.pressSequentially("三");
  await control.behave();
  await expect.poll(() => control.documentText(docId)).toMatch(/^(?=.*一二)(?=.*三)/);
});
