/*
 * Works on shared files from two sides and checks that the open windows follow. The control of the
 * test servers acts for colleagues, while the page is used as a member would use it; results are
 * read in the rows on view, at the server, or both. Since changes travel in their own time, nearly
 * every check polls or waits. The fixed delays are there to keep earlier notices and changes apart
 * from the ones under test.
 */
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { catchOpenedFiles, dropFiles, rowOf } from "./filesOnView";
import { newProfile, startForTest } from "./nimbra";

test("a member opens and edits a file, and drops one in, and a colleague's open window shows both", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  // This has to come before the application starts, because it changes PATH, and a process takes
  // over its environment when it is started.
  const openedFiles = await catchOpenedFiles(profile);
  const { control, mainWindow: own } = await startForTest(context, { profile });
  const { mainWindow: others } = await startForTest(context, { join: profile });
  const [member] = await control.members();
  const vid = member?.vid ?? "";
  const spaceId = await control.addSpace(vid, "共同的空间");
  const fileId = await control.putFile(vid, spaceId, "合同.txt", Buffer.from("第一版"));
  for (const page of [own, others]) {
    // The space was added at the server after the windows had opened; the reload lets both build
    // their lists with it.
    await page.reload();
    await page.getByText("共同的空间", { exact: true }).click();
    await rowOf(page, "合同.txt").waitFor();
  }

  await rowOf(own, "合同.txt").dblclick();
  await expect.poll(openedFiles).toMatch(/合同\.txt\n$/);
  // The notes hold one line for each opened file. Just one was opened so far, so the trimmed text
  // is its path.
  const path = (await openedFiles()).trim();
  expect(await readFile(path, "utf8")).toBe("第一版");

  // An edit goes up by itself.
  await writeFile(path, "第二版，改过");
  // Six characters of three bytes each in UTF-8 make 18; the first version with its three
  // characters had 9.
  await expect.poll(() => control.contentOf(fileId)).toMatchObject({ sizeBytes: 18 });
  await rowOf(others, "合同.txt").getByText("18 B").waitFor();

  const outside = join(profile, "报价.txt");
  await writeFile(outside, "一百");
  await dropFiles(own, [outside]);
  await rowOf(own, "报价.txt").waitFor();
  const names = async () => (await control.filesOf(vid, spaceId)).map(({ name }) => name);
  await expect.poll(names).toContain("报价.txt");
  await rowOf(others, "报价.txt").waitFor();

  // Who is in a folder that goes is told, and led out of it.
  const folderId = await control.addFile(vid, spaceId, "旧资料", { kind: 1 });
  await rowOf(others, "旧资料").dblclick();
  await others.getByRole("heading", { name: "旧资料" }).waitFor();
  await control.removeFile(vid, folderId);
  await others.getByText("原文件夹已被移除").waitFor();
  await others.getByRole("button", { name: "确认" }).click();
  // This file lies at the top of the space, so its row shows that the window has left the removed
  // folder.
  await rowOf(others, "合同.txt").waitFor();
});

test("the menu offers what a member's right allows; dropped on its namesake a file becomes its next version, and a folder takes its place", async (context) => {
  const { control, mainWindow: page, profile } = await startForTest(context);
  const [member, manager] = (await control.members()).map(({ vid }) => vid) as [string, string];
  const spaceId = await control.addSpace(manager, "共同的空间");
  const fileId = await control.putFile(manager, spaceId, "合同.txt", Buffer.from("第一版"));
  await control.shareSpace(manager, spaceId, member, 4);
  await page.reload();
  await page.getByText("共同的空间", { exact: true }).click();

  // Escape closes the menu again, so that each round of a poll opens a fresh one with the entries
  // of that moment.
  const menuOf = async (name: string): Promise<string> => {
    await rowOf(page, name).click({ button: "right" });
    const entries = await page.locator(".nb_menu_item").allTextContents();
    await page.keyboard.press("Escape");
    return entries.join(" ");
  };
  const toLookAt = "权限管理 文件详情";
  const toDownload = "下载并同步 另存为 转发到Halyx 权限管理 复制 文件详情 历史记录";
  const toEdit = "下载并同步 另存为 转发到Halyx 获取分享链接 权限管理 复制 移动到... 重命名 文件详情 历史记录 删除";
  await expect.poll(() => menuOf("合同.txt")).toBe(toLookAt);
  // The right changes while the window stays open, without a reload, so the menu has to follow by
  // itself.
  for (const [right, entries] of [
    [1, toDownload],
    [2, toEdit],
  ] as const) {
    await control.shareSpace(manager, spaceId, member, right);
    await expect.poll(() => menuOf("合同.txt")).toBe(entries);
  }

  const outside = join(profile, "合同.txt");
  await writeFile(outside, "另一份，更长");
  // Waiting for a button that is enabled makes sure that the page knows of the right to upload
  // before anything is dropped.
  await page.getByRole("button", { name: "上传" }).and(page.locator(":enabled")).waitFor();
  await dropFiles(page, [outside]);
  await page.getByRole("button", { name: "替换" }).click();
  // The size is asked by the old file's id. Six characters of three bytes make 18 instead of 9, so
  // the drop became a new version of that file and not a second file.
  await expect.poll(() => control.contentOf(fileId)).toMatchObject({ sizeBytes: 18 });
  const names = async () => (await control.filesOf(member, spaceId)).map(({ name }) => name).toSorted();
  expect(await names()).toEqual(["合同.txt"]);

  // The inner call runs first, so the folder exists before the old file is put into it.
  await control.putFile(member, spaceId, "旧.txt", Buffer.from("旧"), {
    folderId: await control.addFile(member, spaceId, "资料", { kind: 1 }),
  });
  await rowOf(page, "资料").waitFor();
  const newer = join(profile, "new", "资料");
  await mkdir(newer, { recursive: true });
  await writeFile(join(newer, "新.txt"), "新");
  await delay(2_000); // what comes right before the question counts as unseen
  await dropFiles(page, [newer]);
  await page.getByRole("button", { name: "替换" }).click();
  // The server's list also names what lies inside folders. 新.txt is there and 旧.txt is not, so the
  // new folder has replaced the old one and was not merged with it. Both sides are sorted, as the
  // order does not matter.
  await expect.poll(names).toEqual(["合同.txt", "新.txt", "资料"].toSorted());
  // Two rows remain on view, 合同.txt and 资料, since 新.txt lies inside the folder.
  await expect.poll(() => page.locator("[role=row][data-index]").count()).toBe(2);
});

test("a colleague renames a file and half a second later the folder on view, and the window shows both", async (context) => {
  const { control, mainWindow: page } = await startForTest(context);
  const [member, colleague] = (await control.members()).map(({ vid }) => vid) as [string, string];
  const spaceId = await control.addSpace(colleague, "共同的空间");
  await control.shareSpace(colleague, spaceId, member, 1);
  const folderId = await control.addFile(colleague, spaceId, "资料", { kind: 1 });
  const fileId = await control.addFile(colleague, spaceId, "合同.txt");
  const inside = await control.addFile(colleague, spaceId, "报价.txt", { folderId });
  await page.reload();
  await page.getByText("共同的空间", { exact: true }).click();
  await rowOf(page, "合同.txt").waitFor();
  await rowOf(page, "资料").dblclick();
  await rowOf(page, "报价.txt").waitFor();

  await delay(2_500); // the notices of what was made above are told by now
  await control.renameFile(colleague, fileId, "合同二.txt");
  await delay(500);
  await control.renameFile(colleague, folderId, "旧资料");
  await page.getByRole("heading", { name: "旧资料" }).waitFor();
  // A change inside the folder after its renaming shows that the window still follows the same
  // folder under its new name.
  await control.renameFile(colleague, inside, "报价二.txt");
  await rowOf(page, "报价二.txt").waitFor();
  // The name can stand in more than one place by now, and a click on a locator with several
  // matches would fail.
  await page.getByText("共同的空间", { exact: true }).first().click();
  await rowOf(page, "合同二.txt").waitFor();
});
