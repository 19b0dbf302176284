/*
 * Brings the same content into a message editor and an announcement editor by pasting, dropping or
 * a real drag, and compares what each then holds. openEditors starts a display, the app on it and
 * both editors; cases are plain data that check() runs in order, emptying each editor before the
 * next. Hostile content tries to set window.isHurt or to reach a strange host, and check() looks
 * for both traces after its last case. The clipboard is that of the display, so one copy serves
 * both editors.
 */
import { execFileSync } from "node:child_process";
import { copyFile, mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { crc32, deflateSync } from "node:zlib";
import type { Locator, Page } from "playwright-core";
import { expect, onTestFinished, test, type TestContext } from "vitest";
import { DisplayClipboard } from "@/desktop/system/clipboard";
import { XSelection } from "@/desktop/system/xSelection";
import { TestDisplay } from "@/desktop/testDisplay.fixture";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import type { ClipboardContent } from "@/desktop/types";
import { openBoard, postsOf } from "./boardsOnView";
import { boxOf, dropFiles, rowOf } from "./filesOnView";
import { pageNamed, startForTest } from "./nimbra";

/** What stands in an editor: its text, the files in it by name, and how many pictures and cards. */
type Shown = { readonly text: unknown; readonly attached: number };
/**
 * One way of bringing something in, with the outcome for each editor. With copy alone, Ctrl+V
 * follows; with bringIn alone, as for a drop, the clipboard is left as it is.
 */
type Case = {
  readonly name: string;
  /** Puts it on the clipboard, once for both editors. */
  readonly copy?: () => Promise<unknown>;
  /** Without it Ctrl+V does. */
  readonly bringIn?: (to: Page) => Promise<unknown>;
  readonly message: Shown;
  readonly document: Shown;
  /** What the member is told of it. */
  readonly says?: { readonly message?: string | RegExp; readonly document?: string | RegExp };
};

const text = (words: unknown): Shown => ({ text: words, attached: 0 });
const attached = (count: number): Shown => ({ text: "", attached: count });
const nothing = attached(0);
/**
 * The pattern spans the whole text and allows no blanks, so a file name beside the link would fail
 * it.
 */
const shareAddress = text(expect.stringMatching(/^https:\S+\/s\?k=\S+$/));

/**
 * No request address seen from either editor may contain the word "strange", so even a mere
 * attempt to load this picture counts.
 */
const strange = "https://strange.test/a.png";
/**
 * Used as a file name, as a post's words and as part of a path. Inserted as markup, it would fail
 * to load x and set isHurt; inserted as text, it shows up letter by letter.
 */
const hostileName = `<img src=x onerror=isHurt=1>`;
const sticker = fileURLToPath(new URL("../src/renderer/static/emoji/0.png", import.meta.url));
/**
 * Three ways to set isHurt: a picture that fails to load, a script, and a link that would have to
 * be followed. Only the link has visible words, which is why "x" is the text left over.
 */
const hurt = `<img src="${strange}" onerror="isHurt=1"><script>isHurt=1</script><a href="javascript:isHurt=1">x</a>`;

const leftOut = "部分图片未能粘贴，请单独复制这些图片";

/**
 * Reduces an editor to what the cases compare. Pictures and cards are counted in the whole page
 * and not just within the text, as files may be shown beside it.
 */
const look = (page: Page): Promise<Shown> =>
  page.evaluate(() => {
    const { document } = globalThis as any;
    const editor = document.querySelector(".ProseMirror[contenteditable=true]");
    const attached = document.querySelectorAll(".image-container-wrapper img, .nb_lettrioItem, .nb_docEditor_picture");
    return { text: editor.innerText.trim(), attached: attached.length };
  });

const textOf = (page: Page): Locator => page.locator(".ProseMirror[contenteditable=true]");

/**
 * Clicks the first remove button until none is left, since the list gets shorter with each click,
 * and then clears the text by keyboard. Waiting for nothing at the end keeps leftovers out of the
 * next case.
 */
async function empty(page: Page): Promise<void> {
  const remove = page.getByRole("button", { name: /^移除/ });
  while ((await remove.count()) > 0) await remove.first().click({ force: true });
  await textOf(page).click();
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Backspace");
  await expect.poll(() => look(page)).toEqual(nothing);
}

/** A message and an announcement that are being written, on a display where the browser's clipboard is that of all programs. */
async function openEditors(context: TestContext) {
  const display = await TestDisplay.start({ screen: "2300x1300" });
  onTestFinished(() => display.close());
  const selection = await XSelection.connect(display.name);
  onTestFinished(() => selection.close());
  // Plays the other program: it writes to and reads from the same display the app runs on, so
  // content really passes between programs.
  const otherProgram = new DisplayClipboard(selection, display.name);
  const nimbra = await startForTest(context, { display: display.name });
  const { mainWindow, control, browser, profile } = nimbra;
  const { vid } = await control.halyx();

  const spaceId = await control.addSpace(vid, "试产");
  for (const name of ["方案.pdf", "a.pdf"]) await control.addFile(vid, spaceId, name);
  await control.addFile(vid, spaceId, "计划", { kind: Vldiskfilecomm_EntryType.kEntryWordV2 });
  const files = await control.filesOf(vid, spaceId);
  // The file is added under a plain name, found by it, and only then given the hostile one.
  await control.setRawName(files.find(({ name }) => name === "a.pdf")!.id, hostileName);
  await mainWindow.locator(".nb_leftbar_list").getByText("试产", { exact: true }).click();
  await mainWindow.getByRole("button", { name: "写一段公告" }).click();
  const announcement = await pageNamed(browser, "whiteBoard.html");
  await textOf(announcement).click();
  const [first] = await control.boardsOf(vid);
  const boardId = first?.id ?? "";
  const board = await openBoard(nimbra, boardId);

  // Filled by both editors from here on and searched by check(), so requests made during any of
  // its cases count.
  const asked: string[] = [];
  for (const page of [board, announcement]) page.on("request", (request) => void asked.push(request.url()));

  return {
    display,
    mainWindow,
    profile,
    board,
    announcement,
    // Puts a post of two parts on the board and copies it from there with a triple click. Waiting
    // for the emoji's text, the second part, shows that the copy went beyond the clicked words and
    // has reached the clipboard.
    copyPost: async (words: string, emoji: string): Promise<void> => {
      const messages = [
        { content_type: 0, text_msg: { content: words } },
        { content_type: 3, text_msg: { content: emoji } },
      ] as const;
      await control.writePost(vid, boardId, { messages: [{ "hx_richmessage_bb.RICH_MESSAGE": { messages } }] });
      await board.bringToFront();
      await postsOf(board).last().getByText(words).click({ clickCount: 3 });
      await board.keyboard.press("Control+C");
      await expect.poll(() => otherProgram.readText()).toContain(emoji);
    },
    // Gives back a function, so that the content is written when its case has its turn and not
    // while the list of cases is being built.
    put: (content: ClipboardContent) => () => otherProgram.write(content),
    // Waits for the format itself, as the key press returns before the clipboard has changed and a
    // paste right after it could bring in the content before.
    copyInDrive: async (name: string): Promise<void> => {
      await mainWindow.bringToFront();
      await rowOf(mainWindow, name).click();
      await mainWindow.keyboard.press("Control+C");
      await expect.poll(() => otherProgram.has("nimbraCardUrl")).toBe(true);
    },
    /** Brings each into both, and looks whether anything of it has run or asked a strange server. */
    check: async (cases: readonly Case[]): Promise<void> => {
      // What remains in want is message and document, the same two keys as in says, so kind picks
      // the expectation and the notice alike.
      for (const { name, copy, bringIn, says, ...want } of cases) {
        await copy?.();
        for (const [kind, page] of Object.entries({ message: board, document: announcement } as const)) {
          await page.bringToFront();
          await textOf(page).click();
          const told = says?.[kind as keyof typeof want];
          const note = told ? page.getByText(told).first() : undefined;
          await note?.waitFor({ state: "detached" }); // of the last case
          // It goes by itself after three seconds, which a busy machine may need for the next line.
          await Promise.all([note?.waitFor(), bringIn ? bringIn(page) : page.keyboard.press("Control+V")]);
          // Polled, because reading and uploading go on after the key press or the drop has
          // returned.
          await expect.poll(() => look(page), { message: `${name}, in a ${kind}` }).toEqual(want[kind as keyof typeof want]);
          await empty(page);
        }
      }
      // Looked at after all cases, as something hurtful may run later than the paste that brought
      // it.
      for (const page of [board, announcement]) expect(await page.evaluate("window.isHurt")).toBeUndefined();
      expect(asked.filter((url) => url.includes("strange"))).toEqual([]);
    },
  };
}

test("whatever is pasted or dropped comes as far as the text can hold it, and does nothing by itself", async (context) => {
  const { profile, put, copyInDrive, copyPost, check, announcement, board } = await openEditors(context);
  const photo = join(profile, "a b.png");
  await copyFile(sticker, photo);
  // Builds an announcement of words, a card and a picture, copies all of it and clears the editor
  // again, so that the pasting starts from nothing. It waits for an https address on the picture
  // before copying, so the copy is not taken while the picture is still on its way.
  async function copyAnnouncement(): Promise<void> {
    await copyInDrive("方案.pdf");
    await announcement.bringToFront();
    await textOf(announcement).click();
    await announcement.keyboard.type("请看 ");
    await announcement.keyboard.press("Control+V");
    await announcement.locator(".nb_fileField").waitFor();
    await dropFiles(announcement, [photo], ".ProseMirror");
    await announcement.locator("img[data-src^=https]").waitFor();
    for (const key of ["Control+A", "Control+C"]) await announcement.keyboard.press(key);
    await empty(announcement);
  }
  const pipe = join(profile, "pipe.png");
  // Opening a named pipe for reading blocks until somebody writes to it, and here nobody does.
  // Code that read it like a picture would hang.
  execFileSync("mkfifo", [pipe]);
  const halyx = { "Halyx Message": Buffer.from("1") };
  await check([
    {
      name: "a card that nobody can read",
      copy: put({ formats: { nimbraCardUrl: Buffer.from("tknimbra://x") } }),
      message: nothing,
      document: nothing,
      says: { message: "操作失败，请稍候重试", document: "操作失败，请稍候重试" },
    },
    {
      name: "a web page",
      copy: put({ text: "一\n二", html: "<h1>一</h1><p><b>二</b></p>" }),
      message: text("一\n二"),
      document: text(expect.stringMatching(/^一\s+二$/)),
    },
    {
      name: "a hostile web page",
      copy: put({ text: "x", html: `${hurt}<img src="file://${photo}"><iframe src="${strange}"></iframe>` }),
      message: text("x"),
      document: text("x"),
      says: { message: leftOut, document: leftOut },
    },
    {
      name: "a picture of a web page alone",
      copy: put({ html: `<img src="${strange}">` }),
      message: nothing,
      document: nothing,
      says: { message: leftOut, document: leftOut },
    },
    {
      name: "a post with a hostile text",
      // The message is expected without [微笑] and with nothing attached: an emoji drawn as a
      // picture is neither text nor matched by the selectors in look().
      copy: () => copyPost(hostileName, "[微笑]"),
      message: text(hostileName),
      document: text(`${hostileName}[微笑]`),
    },
    {
      name: "an announcement",
      copy: copyAnnouncement,
      message: { text: expect.stringMatching(/^请看 方案\.pdf https:\S+\/s\?k=\S+$/), attached: 1 },
      document: { text: "请看 方案.pdf", attached: 1 },
    },
    {
      name: "a message of Halyx",
      copy: put({
        text: "你好[自定义表情]",
        html: `<p>你好[自定义表情]<img src="file://${photo.replace(" ", "%20")}"></p>`,
        files: [photo, sticker],
        formats: halyx,
      }),
      message: { text: "你好", attached: 2 },
      document: { text: expect.stringContaining("你好"), attached: 2 },
    },
    {
      name: "a hostile message of Halyx",
      copy: put({ text: "x", html: `${hurt}${`<img src="file://${pipe}">`.repeat(5)}`, formats: halyx }),
      message: text("javascript:isHurt=1"),
      document: text("x"),
      says: { message: "操作失败，请稍候重试" },
    },
    {
      name: "a picture of the screen",
      copy: put({ image: await readFile(sticker) }),
      message: attached(1),
      document: attached(1),
    },
    { name: "a file", copy: put({ files: [photo] }), message: attached(1), document: attached(1) },
    {
      name: "a file of the drive",
      // The two editors differ on purpose here: a message gets a link that can be shared, an
      // announcement the file by its name.
      copy: () => copyInDrive("方案.pdf"),
      message: shareAddress,
      document: text("方案.pdf"),
    },
    {
      name: "a file of the drive with a hostile name",
      copy: () => copyInDrive(hostileName),
      message: shareAddress,
      document: text(hostileName),
    },
    {
      name: "a dropped file",
      bringIn: (to) => dropFiles(to, [photo], ".ProseMirror"),
      message: attached(1),
      document: attached(1),
    },
  ]);

  // Whoever types on while it is still being read.
  await copyInDrive("方案.pdf");
  await board.bringToFront();
  await textOf(board).click();
  await board.keyboard.type("siehe ");
  await board.keyboard.press("Control+V");
  // Typed without a blank, yet the expected text has one before "bitte". The link must land where
  // the caret stood at the paste, with a blank after it, and not behind the words typed since.
  await board.keyboard.type("bitte");
  await expect.poll(() => textOf(board).innerText()).toMatch(/^siehe https:\S+ bitte$/);
});

/** Black, and a thousandth of what it unpacks to. */
function largePicture(side: number): Buffer {
  // One PNG chunk: length, type, data, checksum. The length counts the data alone, while the
  // checksum covers type and data, hence the CRC of the type as the starting value for that of the
  // data.
  const part = (type: string, data: Buffer): Buffer => {
    const [size, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    size.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(data, crc32(type)));
    return Buffer.concat([size, Buffer.from(type), data, sum]);
  };
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0]); // one bit for each point
  // Width at 0 and height at 4, both in big-endian order as PNG has it.
  for (const at of [0, 4]) head.writeUInt32BE(side, at);
  // A row is one filter byte and an eighth of a byte for each point, so side must be a multiple of
  // 8. A side of 20,000 gives 2,501 bytes a row and 50,020,000 in all, which zeros let shrink to
  // very little.
  const rows = deflateSync(Buffer.alloc(side * (1 + side / 8)));
  return Buffer.concat([
    Buffer.from("89504e470d0a1a0a", "hex"),
    part("IHDR", head),
    part("IDAT", rows),
    part("IEND", Buffer.alloc(0)),
  ]);
}

test("files that are not what their names say hold up nothing", async (context) => {
  const { profile, put, check } = await openEditors(context);
  const make = async (name: string, content: string | Buffer): Promise<string> => {
    const path = join(profile, name);
    await writeFile(path, content);
    return path;
  };
  const [pipe, link, folder] = ["pipe.png", "link.png", "folder.png"].map((name) => join(profile, name)) as [
    string,
    string,
    string,
  ];
  execFileSync("mkfifo", [pipe]);
  // The link has a picture's name but leads to a readable text, so following it would succeed and
  // only a look at the link or the content tells.
  await symlink(await make("secret", "secret"), link);
  await mkdir(folder);
  const program = await make("program.png", "#!/bin/sh\n");
  // A real picture under a name with markup and a line break. The name has no slash, so the file
  // system takes it.
  const picture = await make(`${hostileName}\n.png`, await readFile(sticker));
  // Only the last of the five is to be attached. Its place at the end shows that the ones before
  // it do not stop the rest.
  const odd = [program, pipe, link, await make("large.png", largePicture(20_000)), picture];
  // Never created, so the clipboard names a path that leads nowhere.
  const gone = join(profile, "gone.png");

  const refused = /上传图片失败，请重试|操作失败，请稍候重试/;
  const notSaid = { message: refused, document: refused };
  const noFolder = { message: refused, document: "暂不支持上传文件夹" };
  const dropped = (path: string) => (to: Page) => dropFiles(to, [path], ".ProseMirror");
  await check([
    { name: "odd files", copy: put({ files: odd }), message: attached(1), document: attached(1), says: notSaid },
    { name: "a dropped program", bringIn: dropped(program), message: nothing, document: nothing, says: notSaid },
    { name: "a dropped folder", bringIn: dropped(folder), message: nothing, document: nothing, says: noFolder },
    {
      name: "a file that is gone",
      copy: put({ files: [gone] }),
      message: nothing,
      document: nothing,
      says: notSaid,
    },
  ]);
});

test("what hands drag out of the drive's window comes into a message and an announcement, also documents", async (context) => {
  const { display, mainWindow, board, announcement, copyInDrive, check } = await openEditors(context);
  // Side by side.
  for (const [page, left, top] of [
    [mainWindow, 0, 0],
    [board, 1200, 0],
    [announcement, 1200, 750],
  ] as const) {
    // Windows are moved through the browser's protocol, since a page cannot count on moving its
    // own. The poll after it waits until the page itself reports the new place, on which pointIn
    // relies.
    const session = await page.context().newCDPSession(page);
    const { windowId } = await session.send("Browser.getWindowForTarget");
    await session.send("Browser.setWindowBounds", { windowId, bounds: { left, top } });
    await expect.poll(() => page.evaluate("[screenX, screenY]")).toEqual([left, top]);
    // Notes for the latest dragover whether it was above the editor and would be accepted as a
    // move.
    await page.evaluate(`addEventListener("dragover", ({ target, dataTransfer }) => {
      window.isTaken = target.closest(".ProseMirror") !== null && dataTransfer.dropEffect === "move";
    })`);
  }
  // Adds the window's place on the screen to that of the element in its page. With the window at
  // 1200, 750 and a box at 20, 100 of height 40, the pointer goes to 1280, 870.
  const pointIn = async (page: Page, place: Locator): Promise<readonly [number, number]> => {
    const [left = 0, top = 0] = await page.evaluate<readonly number[]>("[screenX, screenY]");
    const { x, y, height } = await boxOf(place);
    return [left + x + 60, top + y + height / 2];
  };
  const carried = (name: string) => async (to: Page) => {
    // Cleared first, as the flag would otherwise still be true from an earlier drag and prove
    // nothing.
    await to.evaluate("window.isTaken = false");
    await display.carry(await pointIn(mainWindow, rowOf(mainWindow, name)), await pointIn(to, textOf(to)), async () =>
      expect(await to.evaluate("isTaken")).toBe(true),
    );
  };
  // A document differs from a file in a message: it arrives as a card, which counts as attached,
  // and leaves no link in the text.
  await check([
    { name: "a dragged file", bringIn: carried("方案.pdf"), message: shareAddress, document: text("方案.pdf") },
    { name: "a dragged document", bringIn: carried("计划"), message: attached(1), document: text("计划") },
    { name: "a copied document", copy: () => copyInDrive("计划"), message: attached(1), document: text("计划") },
  ]);
});
