import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { catchOpenedFiles, dropFiles, rowOf } from "./filesOnView";
import { invokeFrom, newProfile, pageNamed, startForTest } from "./nimbra";

const name = "发布 2.8";
/**
 * Looks only inside dialogs, since the button that opens a dialog can have the same text as the
 * one that confirms it, as with 创建空间.
 */
const button = (page: Page, text: string) => page.locator(".nb_dialog").getByRole("button", { name: text, exact: true });
const inLeftBar = (page: Page) => page.locator(".nb_leftbar_list").getByText(name, { exact: true });
const entryOf = (page: Page, name: string) => page.locator(".nb_menu").getByText(name, { exact: true });

test("two members share a space for a day: made, filled, read only, tidied up, handed over, left and disbanded", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const openedFiles = await catchOpenedFiles(profile);
  const { control, mainWindow: own } = await startForTest(context, { profile });
  // The second program has its own profile but joins the servers of the first, so both see the
  // same spaces.
  const {
    mainWindow: others,
    control: theirs,
    browser: theirBrowser,
    profile: theirProfile,
  } = await startForTest(context, { join: profile });
  const { vid } = await control.halyx();
  const colleague = (await theirs.halyx()).vid;
  const colleagueName = (await control.members()).find((member) => member.vid === colleague)?.name ?? "";
  const [guest] = await control.guests();
  // The people to be picked are laid down beforehand, because the click on 添加成员 takes them over.
  await control.changeHalyx({ picks: { people: [colleague], guests: [guest?.vid ?? ""] } });

  await own.getByRole("button", { name: "创建空间" }).click();
  await button(own, "添加成员").click();
  await own.getByLabel("空间名称").fill(name);
  await own.getByRole("dialog").getByText(colleagueName).waitFor();
  await button(own, "创建空间").click();
  await own.locator("#spaceHeader").getByText(name).waitFor();
  await inLeftBar(others).waitFor();
  const spaceId = (await control.spacesOf(vid)).find((space) => space.name === name)?.id ?? "";
  // Gives the names from all levels in one flat list: a folder with two files makes three names.
  const files = async () => (await control.filesOf(vid, spaceId)).map((file) => file.name).toSorted();

  const folder = join(profile, "资料");
  await mkdir(folder);
  await Promise.all(["合同.txt", "旧稿.txt"].map((file) => writeFile(join(folder, file), "第一版")));
  await dropFiles(own, [folder]);
  await expect.poll(files).toEqual(["合同.txt", "旧稿.txt", "资料"].toSorted());

  // From now on the colleague can only read.
  await own.getByRole("button", { name: "空间成员和权限" }).click();
  // A locator is resolved anew at each use, so this row also serves when the dialog is opened
  // again for the handover.
  const row = own.getByRole("dialog").getByRole("treeitem").filter({ hasText: colleagueName });
  await row.getByRole("button").click();
  await entryOf(own, "可下载").click();
  await row.getByText("可下载").waitFor();
  await own.getByRole("dialog").getByText(`@${guest?.companyName}`).waitFor();
  await own.keyboard.press("Escape");

  await inLeftBar(others).click();
  await rowOf(others, "资料").dblclick();
  await rowOf(others, "合同.txt").dblclick();
  await expect.poll(openedFiles).toMatch(/合同\.txt\n$/);
  // The whole text is taken as one path, which holds only as long as a single file has been
  // opened. The colleague's change to the read-only file then brings up the dialog in the next
  // step.
  await writeFile((await openedFiles()).trim(), "我的修改");
  await (await pageNamed(theirBrowser, "systemDialog.html")).getByText("查看文件位置").click();
  await expect.poll(openedFiles).toMatch(/资料\n$/);
  const driveFolder = () => readdir(join(theirProfile, "NimbraLocal"), { recursive: true });
  await expect.poll(driveFolder).toContainEqual(expect.stringMatching(`/${name}/资料$`));
  await rowOf(others, "合同.txt").click({ button: "right" });
  // The menu must be open before entries are counted: count doesn't wait and would give 0 for a
  // menu that isn't drawn yet.
  await entryOf(others, "文件详情").waitFor();
  expect(await entryOf(others, "重命名").count()).toBe(0);
  await others.keyboard.press("Escape");
  const fileId = (await control.filesOf(vid, spaceId)).find((file) => file.name === "合同.txt")?.id ?? "";
  const { corpid } = (await invokeFrom(others, "loginAccount.getCorpInfo")).body;
  // Goes past the menu and asks for the renaming directly, so the refusal can't come from a hidden
  // entry alone.
  const { head } = await invokeFrom(others, "FileOperator.rename", fileId, corpid, "我的.txt");
  expect(head.ret).not.toBe(0);
  expect(await files()).toEqual(["合同.txt", "旧稿.txt", "资料"].toSorted());

  await rowOf(own, "资料").dblclick();
  await rowOf(own, "旧稿.txt").click();
  await own.keyboard.press("Control+x");
  await own.locator("#spaceToolbar").getByText(name, { exact: true }).click();
  // The paste goes to the folder on view, so the space's top level must be shown first.
  await rowOf(own, "资料").waitFor();
  await own.keyboard.press("Control+v");
  await rowOf(own, "旧稿.txt").click();
  await own.keyboard.press("F2");
  await own.locator(".fileListItemInput").fill("终稿.txt");
  await own.keyboard.press("Enter");
  await rowOf(own, "终稿.txt").waitFor();

  const newer = join(profile, "终稿.txt");
  // Six characters of three bytes each in UTF-8 make the 18 bytes expected below; the first
  // version, with three characters, has 9.
  await writeFile(newer, "第二版，更长");
  await dropFiles(own, [newer]);
  await button(own, "替换").click();
  // Gives undefined while the file is missing, so the poll simply goes on.
  const sizeOfLast = async () => {
    const file = (await control.filesOf(vid, spaceId)).find((one) => one.name === "终稿.txt");
    return file && (await control.contentOf(file.id)).sizeBytes;
  };
  await expect.poll(sizeOfLast).toBe(18);

  await rowOf(own, "资料").click();
  await own.keyboard.press("Delete");
  await button(own, "删除").click();
  // 合同.txt has gone with its folder; the other file was moved out before and stays.
  await expect.poll(files).toEqual(["终稿.txt"]);
  await others.getByText("原文件夹已被移除").waitFor(); // it was open there
  await button(others, "确认").click();

  await own.getByRole("button", { name: "空间成员和权限" }).click();
  await row.getByRole("button").click();
  await entryOf(own, "转让管理员").click();
  await button(own, "转让").click();
  // The colleague's row must show the new role before the first member leaves.
  await row.getByText("管理员").waitFor();
  await own.keyboard.press("Escape");
  await inLeftBar(own).click({ button: "right" });
  await entryOf(own, "退出空间").click();
  await button(own, "退出空间").click();
  await expect.poll(() => inLeftBar(own).count()).toBe(0);

  // Disbanding is now the colleague's to do, and the server is asked at the end whether the space
  // is really gone.
  await inLeftBar(others).click({ button: "right" });
  await entryOf(others, "解散空间").click();
  await button(others, "解散空间").click();
  await expect.poll(() => inLeftBar(others).count()).toBe(0);
  expect((await control.spacesOf(colleague)).map((space) => space.name)).not.toContain(name);
});
