/*
 * Opens documents from the file list and from the menu for new things, and checks that each comes
 * up in a document window. Both tests first add a space through the control of the test servers
 * and click it in the left bar. After that, documentsOf reaches the browser that holds document
 * windows, and documentNamed waits for a visible header with the wanted name.
 */
import { expect, test } from "vitest";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { documentNamed, documentsOf } from "./documentsOnView";
import { rowOf } from "./filesOnView";
import { startForTest } from "./nimbra";

test("a click on a document opens it in a window of its own, signed in, and the next one in the window that waits", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow: page, control } = nimbra;
  const { vid } = await control.halyx();
  const spaceId = await control.addSpace(vid, "方案");
  for (const name of ["计划", "总结"]) await control.addFile(vid, spaceId, name, { kind: EntryType.kEntryWordV2 });
  await page.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await rowOf(page, "计划").dblclick();
  const browser = await documentsOf(nimbra);
  await documentNamed(browser, "计划");
  const waiting = (): readonly string[] =>
    browser.contexts().flatMap((one) => one.pages().flatMap((holder) => holder.frames().map((frame) => frame.url())));
  // The second document may be asked for only once a frame holds this template, for that shows a
  // spare window to be loaded. Frames are searched, not just pages, since the template may stand
  // inside a page's iframe.
  await expect.poll(waiting).toContainEqual(expect.stringContaining("read_template?tpl_name=excel_desktop"));
  await rowOf(page, "总结").dblclick();
  await documentNamed(browser, "总结");
});

test("a document that is made in a folder of the drive opens at once, and stands there", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow: page, control } = nimbra;
  const { vid } = await control.halyx();
  await control.addSpace(vid, "方案");
  await page.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await page.getByRole("button", { name: "新建", exact: true }).click();
  await page.getByRole("menuitem", { name: "新建文档" }).click();
  await documentNamed(await documentsOf(nimbra), "无标题文档");
  await rowOf(page, "无标题文档").waitFor();
});
