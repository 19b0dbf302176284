/*
 * Deletes two files in the main window, then brings one back from the recycle bin's own window and
 * removes the other for good. The restored file has to show up in the main window again, and the
 * removed one must be missing in the server's list as well as in the bin.
 */
import { expect, test } from "vitest";
import { SpaceType } from "../src/common/wire/spaces";
import { rowOf } from "./filesOnView";
import { pageNamed, startForTest } from "./nimbra";

test("what was deleted by mistake comes back from the recycle bin, and what is deleted there is gone", async (context) => {
  const { mainWindow: page, browser, control } = await startForTest(context);
  const { vid } = await control.halyx();
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  for (const name of ["甲.txt", "乙.txt"]) await control.addFile(vid, own, name);
  await rowOf(page, "乙.txt").waitFor(); // it moves the other one down
  for (const name of ["甲.txt", "乙.txt"]) {
    await rowOf(page, name).click();
    await page.keyboard.press("Delete");
    await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
    // The row has to be gone before the next round, because the click and the Delete key depend on
    // which row is selected.
    await rowOf(page, name).waitFor({ state: "detached" });
  }
  await page.getByRole("button", { name: "更多" }).last().click();
  await page.getByRole("menuitem", { name: "回收站" }).click();
  const bin = await pageNamed(browser, "recycle.html");
  // The bin names who deleted a file, so the signed-in member's name is looked up by vid.
  const deleter = (await control.members()).find((member) => member.vid === vid);
  await rowOf(bin, "甲.txt")
    .getByText(deleter?.name ?? "")
    .waitFor();
  // The menu item only opens a dialog that tells where the file will go; the button of the same
  // name in it confirms.
  await rowOf(bin, "甲.txt").click({ button: "right" });
  await bin.getByRole("menuitem", { name: "恢复" }).click();
  await bin.getByRole("alertdialog").getByText("文件将被恢复至").waitFor();
  await bin.getByRole("button", { name: "恢复" }).click();
  await rowOf(bin, "甲.txt").waitFor({ state: "detached" });
  // The main window has not been reloaded, so it must have heard of the restored file by itself.
  await rowOf(page, "甲.txt").waitFor();

  await rowOf(bin, "乙.txt").click();
  await bin.keyboard.press("Delete");
  await bin.getByRole("button", { name: "彻底删除" }).click();
  await rowOf(bin, "乙.txt").waitFor({ state: "detached" });
  // A row that has left the window proves nothing about the server, so the server is asked too.
  expect((await control.filesOf(vid, own)).map(({ name }) => name)).not.toContain("乙.txt");
});
