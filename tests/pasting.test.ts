import { execFileSync } from "node:child_process";
import { copyFile, readFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { DisplayClipboard } from "@/desktop/system/clipboard";
import { XSelection } from "@/desktop/system/xSelection";
import { TestDisplay } from "@/desktop/testDisplay.fixture";
import type { ClipboardContent } from "@/desktop/types";
import { openBoard } from "./boardsOnView";
import { dropFiles, rowOf } from "./filesOnView";
import { pageNamed, startForTest } from "./nimbra";

/** What stands in an editor: its text, the files in it by name, and how many pictures. */
type Shown = { readonly text: unknown; readonly pictures: number };
type Case = {
  readonly name: string;
  /** Puts it on the clipboard, once for both editors. */
  readonly copy?: () => Promise<unknown>;
  /** Without it Ctrl+V brings it in. */
  readonly drop?: (onto: Page) => Promise<void>;
  readonly message: Shown;
  readonly document: Shown;
  /** What the member is told of it. */
  readonly says?: { readonly message?: string; readonly document?: string };
};

const nothing: Shown = { text: "", pictures: 0 };
const text = (words: unknown): Shown => ({ text: words, pictures: 0 });
const pictures = (count: number): Shown => ({ text: "", pictures: count });

const strange = "https://strange.test/a.png";
const hurt = `<img src="${strange}" onerror="isHurt=1"><script>isHurt=1</script><a href="javascript:isHurt=1">x</a>`;

const look = (page: Page): Promise<Shown> =>
  page.evaluate(() => {
    const { document } = globalThis as any;
    const editor = document.querySelector(".ProseMirror[contenteditable=true]");
    const attached = document.querySelectorAll(".image-container-wrapper img, .nb_picture[data-src]");
    return { text: editor.innerText.trim(), pictures: attached.length };
  });

async function empty(page: Page): Promise<void> {
  const remove = page.getByRole("button", { name: /^移除/ });
  while ((await remove.count()) > 0) await remove.first().click({ force: true });
  await page.locator(".ProseMirror[contenteditable=true]").click();
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Backspace");
  await expect.poll(() => look(page)).toEqual(nothing);
}

test("whatever is pasted or dropped comes as far as the text can hold it, and does nothing by itself", async (context) => {
  const display = await TestDisplay.start(); // only there is the browser's clipboard that of all programs
  onTestFinished(() => display.close());
  const selection = await XSelection.connect(display.name);
  onTestFinished(() => selection.close());
  const otherProgram = new DisplayClipboard(selection, display.name);
  const nimbra = await startForTest(context, { display: display.name });
  const { mainWindow, control, browser, profile } = nimbra;
  const { vid } = await control.halyx();

  const spaceId = await control.addSpace(vid, "试产");
  const hostileName = `<img src=x onerror=isHurt=1>.pdf`;
  for (const name of ["方案.pdf", "a.pdf"]) await control.addFile(vid, spaceId, name);
  const files = await control.filesOf(vid, spaceId);
  await control.setRawName(files.find(({ name }) => name === "a.pdf")!.id, hostileName);
  await mainWindow.locator(".nb_leftbar_list").getByText("试产", { exact: true }).click();
  await mainWindow.getByRole("button", { name: "写一段公告" }).click();
  const announcement = await pageNamed(browser, "whiteBoard.html");
  await announcement.locator(".ProseMirror[contenteditable=true]").click();
  const [first] = await control.boardsOf(vid);
  const board = await openBoard(nimbra, first?.id ?? "");

  const asked: string[] = [];
  for (const page of [board, announcement]) page.on("request", (request) => void asked.push(request.url()));

  const photo = join(profile, "a b.png");
  const sticker = fileURLToPath(new URL("../src/renderer/static/emoji/0.png", import.meta.url));
  await copyFile(sticker, photo);
  const pipe = join(profile, "pipe.png");
  execFileSync("mkfifo", [pipe]);

  const put = (content: ClipboardContent) => () => otherProgram.write(content);
  const halyx = { "Halyx Message": Buffer.from("1") };
  const copyInDrive = async (name: string): Promise<void> => {
    await mainWindow.bringToFront();
    await rowOf(mainWindow, name).click();
    await mainWindow.keyboard.press("Control+C");
    await expect.poll(() => otherProgram.has("nimbraCardUrl")).toBe(true);
  };
  const cases: readonly Case[] = [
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
    },
    {
      name: "a message of Halyx",
      copy: put({
        text: "你好[自定义表情]",
        html: `<p>你好[自定义表情]<img src="file://${photo.replace(" ", "%20")}"></p>`,
        files: [photo, sticker],
        formats: halyx,
      }),
      message: { text: "你好", pictures: 2 },
      document: { text: expect.stringContaining("你好"), pictures: 2 },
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
      message: pictures(1),
      document: pictures(1),
    },
    { name: "a file", copy: put({ files: [photo] }), message: pictures(1), document: pictures(1) },
    {
      name: "a file of the drive",
      copy: () => copyInDrive("方案.pdf"),
      message: text(expect.stringMatching(/^https:\S+\/s\?k=\S+$/)),
      document: text("方案.pdf"),
    },
    {
      name: "a file of the drive with a hostile name",
      copy: () => copyInDrive(hostileName),
      message: text(expect.stringMatching(/^https:\S+\/s\?k=\S+$/)),
      document: text(hostileName),
    },
    {
      name: "a dropped file",
      drop: (onto) => dropFiles(onto, [photo], ".ProseMirror"),
      message: pictures(1),
      document: pictures(1),
    },
  ];
  for (const { name, copy, drop, says, ...want } of cases) {
    await copy?.();
    for (const [kind, page] of Object.entries({ message: board, document: announcement } as const)) {
      await page.bringToFront();
      await page.locator(".ProseMirror[contenteditable=true]").click();
      await (drop ? drop(page) : page.keyboard.press("Control+V"));
      const told = says?.[kind as keyof typeof want];
      if (told) await page.getByText(told).first().waitFor();
      await expect.poll(() => look(page), { message: `${name}, in a ${kind}` }).toEqual(want[kind as keyof typeof want]);
      await empty(page);
    }
  }
  for (const page of [board, announcement]) expect(await page.evaluate("window.isHurt")).toBeUndefined();
  expect(asked.filter((url) => url.includes("strange"))).toEqual([]);
});
