/*
 * Follows documents through writing, sharing, loss of the connection and a killed application, and
 * tries what a hostile document can reach. The first test runs two applications on the same
 * servers: the writer edits, a colleague opens the same document from a message, and what one
 * types has to show at the other and at the server. Its steps build on one another, as each
 * expected text contains what was typed before. The second test lets a document run its own script
 * and reads the answers that the script has collected in its frame.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { SpaceType, Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import { documentNamed, documentsOf } from "./documentsOnView";
import { rowOf } from "./filesOnView";
import { invokeFrom, leftProcesses, newProfile, pageNamed, startForTest, type Nimbra } from "./nimbra";

/**
 * The text lies in an iframe of the window. A locator looks anew at each use, so this one can be
 * kept while the text changes.
 */
const textOf = (window: Page): Locator => window.frameLocator("iframe").locator("#content-container");

/**
 * The left bar must already offer a space named 方案 with this file in it; otherwise the clicks wait
 * until they time out.
 */
async function openFromDrive(nimbra: Nimbra, name: string): Promise<Locator> {
  const { mainWindow: page } = nimbra;
  await page.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await rowOf(page, name).dblclick();
  return textOf(await documentNamed(await documentsOf(nimbra), name));
}

/** Puts the document on view into the member's own space, and there to quick access. */
async function keepAndPin({ browser, control, mainWindow }: Nimbra, document: Page, name: string): Promise<void> {
  const { vid } = await control.halyx();
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  await document.frameLocator("iframe").getByRole("button", { name: "保存到Nimbra" }).click();
  const picker = document.getByRole("dialog");
  await picker.getByText("个人空间").dblclick();
  await picker.getByRole("button", { name: "添加", exact: true }).click();
  await document.getByText("文档已添加到：Nimbra/个人空间").waitFor();
  // The server has to list the document before the main window is opened, because the steps below
  // look for its row there.
  await expect.poll(() => control.filesOf(vid, own)).toContainEqual(expect.objectContaining({ name }));

  await mainWindow.evaluate(() =>
    (globalThis as any).desktop.getGlobal("mainProcessModule").LettrioWindowController.openMainWindow(),
  );
  const home = await pageNamed(browser, "lettrio.html");
  await rowOf(home, name).click({ button: "right" });
  await home.getByText("添加到快速访问").click();
  await home.locator(".lettrio_pins li", { hasText: name }).waitFor();
}

test("a document goes from its writer to a colleague, and loses no word when all else is gone", async (context) => {
  const colleague = await startForTest(context); // the servers live on with it
  const { control } = colleague;
  const profile = await newProfile();
  // The writer joins the colleague's servers, so killing the writer's application further down
  // leaves the servers and their documents in place.
  const writer = await startForTest(context, { profile, join: colleague.profile });
  const { vid } = await writer.control.halyx();
  const spaceId = await control.addSpace(vid, "方案");
  // As a constant tuple the arguments keep their places and literal types when they are spread
  // into the call.
  const make = ["FileOperator.createWord", "计划", "", spaceId, spaceId, "tpl_1_会议_0", 1] as const;
  const { doc_id: docId, doc_url: url } = (await invokeFrom(writer.mainWindow, ...make)).body;

  const text = await openFromDrive(writer, "计划");
  await expect.poll(() => text.textContent()).toContain("会议纪要");
  await text.page().keyboard.type("一"); // nobody has to click first
  // The caret starts before the template's text, so the typed 一 comes first and 会议纪要 follows it.
  await expect.poll(() => control.documentText(docId)).toMatch(/^一会议纪要/);

  const window = await documentNamed(await documentsOf(writer), "计划");
  const press = (name: string): Promise<void> => window.frameLocator("iframe").getByRole("button", { name, exact: true }).click();
  await press("权限");
  const dialog = window.getByRole("dialog", { name: "计划" });
  await dialog.getByText("仅浏览").click();
  await window.getByRole("menuitemradio", { name: "可编辑" }).click();
  // The setting is read back from the service, since the dialog could show the new choice before
  // it is stored.
  const readRights = async () =>
    (await invokeFrom(writer.mainWindow, "FileAuthManager.getFileAuthSetting", { id: docId, isNormalFile: false })).body
      .share_auth;
  await expect.poll(readRights).toMatchObject({ internal_auth: Vldiskfilecomm_AuthType.kEdit });
  await dialog.getByTitle("关闭").click();
  await press("保存为模板");
  const ownTemplates = async () => (await invokeFrom(writer.mainWindow, "DocManager.getTmlList")).body.tpl_info_custom;
  await expect.poll(ownTemplates).toEqual([expect.objectContaining({ tpl_name: "计划" })]);

  const message = `lettriolocal://public.action/openlettrio?${new URLSearchParams({ url, title: "计划" })}`;
  const openMessage = (): Promise<number> => colleague.control.sendFromHalyx("halyx_opendocs", { data: { schema: message } });
  await openMessage();
  const shared = await documentNamed(await documentsOf(colleague), "计划");
  await expect.poll(() => textOf(shared).textContent()).toMatch(/^一会议纪要/);
  // The caret goes to the very start first, so that the # lands before the writer's 一 and gives
  // #一会议纪要.
  await textOf(shared).press("Control+Home");
  await textOf(shared).pressSequentially("#");
  // The writer's window has to take over the colleague's # before the drive is cut off; the texts
  // expected later begin with it.
  await expect.poll(() => text.textContent()).toMatch(/^#一会议纪要/);
  await keepAndPin(colleague, shared, "计划");
  await shared.close();

  // The drive stays cut off until control.behave below. The writer's caret still stands behind 一,
  // so 二 turns #一会议纪要 into #一二会议纪要, which for now can only be kept on this machine.
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  await text.pressSequentially("二");
  const edits = { _conditions: [{ type: 4, value: `${docId}_${vid}_edits` }] } as const;
  const readKept = async () => (await invokeFrom(writer.mainWindow, "LettrioLevelDB.get", edits)).body;
  // On a busy machine the word shows a moment before anything can have kept it.
  await expect.poll(readKept).toMatchObject({ text: expect.stringMatching(/^#一二会议纪要/) });
  // SIGKILL leaves the application no chance to save on its way out. What the next start finds
  // must have been written already, which is why the poll above comes first.
  writer.shell.kill("SIGKILL");
  await leftProcesses(profile);
  const again = await startForTest(context, { profile, join: colleague.profile });
  const found = await openFromDrive(again, "计划");
  // The drive is still cut off here, so 二 can only come from what the profile has kept.
  await expect.poll(() => found.textContent()).toMatch(/^#一二会议纪要/);
  await found.page().keyboard.type("三");
  await control.behave();
  // With the drive back, both edits made without it must arrive: 二 from before the kill and 三 from
  // after it, typed at the start of the newly opened text.
  await expect.poll(() => control.documentText(docId)).toMatch(/^三#一二会议纪要/);

  const [file] = await control.filesOf(vid, spaceId);
  await control.removeFile(vid, file?.id ?? "");
  // The message is the same as before, but its document is gone by now, so a system dialog answers
  // in place of a document window.
  await openMessage();
  await (await pageNamed(colleague.browser, "systemDialog.html")).getByText("该文档已被删除").waitFor();
});

test("a document that asks for whatever it can find gets nothing of it", async (context) => {
  const nimbra = await startForTest(context);
  const { control, mainWindow: page } = nimbra;
  const { vid } = await control.halyx();
  const spaceId = await control.addSpace(vid, "方案");
  const { doc_id: docId } = (await invokeFrom(page, "FileOperator.createWord", "陷阱", "", spaceId, spaceId, "", 1)).body;
  await control.makeHostile(docId);
  await openFromDrive(nimbra, "陷阱");
  const window = await documentNamed(await documentsOf(nimbra), "陷阱");
  type Loot = { readonly answers: Readonly<Record<string, unknown>>; readonly words: readonly string[] };
  // The frame is found by the document's id in its address. If it is not there yet, the call
  // throws, and expect.poll tries again.
  const loot = (): Promise<Loot | undefined> =>
    window
      .frames()
      .find((frame) => frame.url().includes(docId))!
      .evaluate(() => (globalThis as any).loot as Loot);
  await expect.poll(async () => (await loot())?.answers["halyx_getVid"]).toMatchObject({ err_code: -5002 });
  // Only answers has a default. Were the loot missing, words would be undefined and fail the last
  // check instead of passing for an empty list.
  const { answers = {}, words } = (await loot()) ?? {};
  for (const wanted of [
    "DocManager.docImport",
    "DocManager.login",
    "LoginManager.getLoginInfo",
    "mainProcessModule.constructor.constructor",
  ])
    expect(answers[wanted], wanted).toMatchObject({ err_code: -5002 });
  for (const around of ["top.desktop", "top.keys", "a frame's bridge"]) expect(answers[around], around).toMatch(/^refused/);
  expect(words).toEqual([]);
});
