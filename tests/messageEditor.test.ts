/*
 * Drives the message editor in a gallery page with real keys, composed input, clipboard and drag
 * events. One gallery serves all tests; the editor is shown and clicked anew before each, so a
 * test starts with the caret in it. Most checks turn the paragraph into one string, which shows
 * signs and words in their order. Checks poll where the result may come later, and otherwise read
 * at once.
 */
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openGallery, type OpenGallery } from "../scripts/openGallery.mjs";
import { compose as composeIn } from "./compose";

// Writing a message as hands do it: real keys, and an input method as the browser hears it.

let gallery: OpenGallery;
beforeAll(async () => void (gallery = await openGallery()));
afterAll(async () => {
  // The gallery is missing here if opening it failed. Its failures are compared once, after the
  // last test, so one that turns up here may stem from an earlier test.
  await gallery?.close();
  expect(gallery?.failures).toEqual([]);
});
beforeEach(async () => {
  await gallery.show("message-editor");
  await gallery.page.getByRole("textbox").click();
});

type Sign = { readonly textContent: string; readonly dataset?: Readonly<Record<string, string>> };

/** The text with its signs, mentions in brackets. */
const written = (): Promise<string> =>
  gallery.page.locator(".ProseMirror > p").evaluate(({ childNodes }) =>
    [...(childNodes as Iterable<Sign>)]
      .map(({ dataset, textContent }) => {
        // An emoji's character brings its own brackets, as in "[大笑]"; other signs get theirs on
        // the next line. The callback runs in the browser and can use nothing from this module but
        // the type.
        if (dataset?.["atom"] === "image") return dataset["character"];
        return dataset?.["atom"] ? `[${textContent}]` : textContent;
      })
      .join(""),
  );

async function press(...keys: readonly string[]): Promise<void> {
  // One after the other: each key must have been handled before the next is sent.
  for (const key of keys) await gallery.page.keyboard.press(key);
}

async function mention(): Promise<void> {
  await gallery.page.keyboard.type("@周雨");
  // Enter chooses only while the list offers the name. Pressed too early it could send the message
  // instead.
  await gallery.page.getByRole("option", { name: "周雨桐" }).waitFor();
  await press("Enter");
}

const compose = (letters: string, signs: string): Promise<void> => composeIn(gallery.page, letters, signs);

test("an input method writes before, between and behind mentions, and over a selection", async () => {
  await mention();
  await mention();
  await compose("nihao", "你好");
  expect(await written()).toBe("[@周雨桐][@周雨桐]你好");
  await press("Home");
  await compose("zao", "早");
  // One step passes the whole mention, so 和 lands between the two.
  await press("ArrowRight");
  await compose("he", "和");
  expect(await written()).toBe("早[@周雨桐]和[@周雨桐]你好");

  await press("Shift+ArrowRight"); // the second mention
  await compose("wo", "我");
  expect(await written()).toBe("早[@周雨桐]和我你好");
  await press("Control+a");
  await compose("wan", "完");
  expect(await written()).toBe("完");
});

test("a key that leads to the very start right after a click is obeyed", async () => {
  const { page } = gallery;
  await page.keyboard.type("ab");
  await page.getByRole("textbox").blur();
  // Nothing waits between this click and Home: the caret must go to the start even if the editor
  // has just regained focus.
  await page.getByRole("textbox").click();
  await press("Home");
  await page.keyboard.type("c");
  expect(await written()).toBe("cab");
});

test("arrow keys pass a sign, and the next key writes beside it", async () => {
  await mention();
  await press("ArrowLeft");
  await gallery.page.keyboard.type("a");
  await press("ArrowRight");
  await gallery.page.keyboard.type("b");
  await press("Backspace", "Backspace");
  expect(await written()).toBe("a");
  await press("Control+z");
  // How much one undo brings back is left open; only the mention has to be there.
  expect(await written()).toContain("[@周雨桐]");
});

test("Enter sends, with Shift or Ctrl it breaks the line, and Up brings back what was sent", async () => {
  const { page } = gallery;
  await page.keyboard.type("one");
  await press("Shift+Enter", "Control+Enter");
  await page.keyboard.type("two");
  expect(await written()).toBe("one\n\ntwo");
  await press("Enter");
  await expect.poll(written).toBe("");
  // Sending must leave the focus in the text box, or the keys that follow would go nowhere.
  await expect.poll(() => page.getByRole("textbox").and(page.locator(":focus")).count()).toBe(1);
  // Undo must not bring back a message that was sent; ArrowUp does that.
  await press("Control+z");
  expect(await written()).toBe("");
  await press("ArrowUp");
  expect(await written()).toBe("one\n\ntwo");
});

test("a command that waits for something says what, whether it was typed or chosen", async () => {
  const { page } = gallery;
  await page.keyboard.type("/排班 ");
  expect(await written()).toBe("[/排班]");
  await expect.poll(() => page.locator(".nb_messageEditor_hint").textContent()).toContain("日期");
  // A single Backspace removes the whole command, so the next "/" stands at the start and opens
  // the list again.
  await press("Backspace");
  await page.keyboard.type("/");
  await page.getByRole("option", { name: "/发布" }).click();
  expect(await written()).toBe("[/发布]");
  await expect.poll(() => page.locator(".nb_messageEditor_hint").textContent()).toContain("版本号");
});

test("emoji stand where the caret was, and the next word behind, before and between them", async () => {
  const { page } = gallery;
  await page.keyboard.type("ab");
  await press("ArrowLeft");
  await page.getByRole("button", { name: "表情" }).click();
  // ArrowRight moves on from the first emoji, 微笑, to 大笑. Each Enter puts one in, and the panel
  // stays open until Escape.
  await press("ArrowRight", "Enter", "Enter", "Escape");
  await page.keyboard.type("c");
  expect(await written()).toBe("a[大笑][大笑]cb");
  // From behind the c, the first step passes the c and the second an emoji, so 和 goes between the
  // two. The next pair passes 和 and the other emoji.
  await press("ArrowLeft", "ArrowLeft");
  await compose("he", "和");
  await press("ArrowLeft", "ArrowLeft");
  await compose("zao", "早");
  expect(await written()).toBe("a早[大笑]和[大笑]cb");
});

test("beside the open emoji one writes on, and Enter sends", async () => {
  const { page } = gallery;
  await page.keyboard.type("ab");
  await page.getByRole("button", { name: "表情" }).click();
  await press("Enter");
  // Clicks to the right of the short text while the panel is open. From here on, space and Enter
  // belong to the message and no longer choose an emoji.
  await page.getByRole("textbox").click({ position: { x: 200, y: 8 } });
  await page.keyboard.type("c d");
  expect(await written()).toBe("ab[微笑]c d");
  await press("Enter");
  await expect.poll(written).toBe("");
});

/** Puts it on the browser's clipboard, by kind; a picture is drawn. */
const copy = (content: Readonly<Record<string, string | undefined>>): Promise<void> =>
  gallery.page.evaluate(`(async () => {
    const parts = Object.entries(${JSON.stringify(content)}).map(([type, text]) => [type, new Blob([text], { type })]);
    if (parts.length === 0) {
      const canvas = new OffscreenCanvas(40, 30);
      canvas.getContext("2d").fillRect(0, 0, 20, 20);
      parts.push(["image/png", await canvas.convertToBlob()]);
    }
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(parts))]);
  })()`);

// Each case gives the clipboard one or two kinds of content and names the text expected from it.
// Line ends of \r\n become \n. In the last case the mention's span is empty, so its name has to
// come from data-character, and heading and list item become a line each.
test.each([
  { name: "a text keeps its lines", content: { "text/plain": "one\r\n\r\n\ttwo" }, want: "one\n\n\ttwo" },
  {
    name: "a web page comes as text, and asks no strange server",
    content: {
      "text/plain": "plain",
      "text/html": '<img src="https://strange.example/a.png" onerror="throw 1"><script>throw 2</script><b>plain</b>',
    },
    want: "plain",
  },
  {
    name: "a document of ours comes line by line, with its mentions",
    content: {
      "text/plain": "x",
      "text/html":
        '<div data-pm-slice="0 0 []"><h1>one</h1><ul><li><p>two <span data-atom="mention" data-character="Li" data-uin="16888498602639361"></span></p></li></ul></div>',
    },
    want: "one\ntwo [@Li]",
  },
])("pasting: $name", async ({ content, want }) => {
  const { page } = gallery;
  const asked: string[] = [];
  page.on("request", (request) => void asked.push(request.url()));
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await copy(content);
  await press("Control+v");
  await expect.poll(written).toBe(want);
  // Looked at only after the pasted text has shown, when a request caused by the paste would have
  // had its chance.
  expect(asked.filter((url) => url.includes("strange"))).toEqual([]);
});

test("what takes the place of all is followed by the next word", async () => {
  const { page } = gallery;
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await copy({ "text/plain": "12345" });
  await page.keyboard.type("abc");
  await press("Control+a", "Control+v");
  // Typed right after the replacement: the caret must stand behind the new content, not before it
  // or around it.
  await page.keyboard.type("X");
  expect(await written()).toBe("12345X");
  await press("Control+a");
  await page.getByRole("button", { name: "表情" }).click();
  await press("Enter", "Escape");
  await page.keyboard.type("Y");
  expect(await written()).toBe("[微笑]Y");
});

test("a picture of the screen goes up with the message, and can be taken out", async () => {
  const { page } = gallery;
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  // With no kinds given, copy draws a small PNG and puts that on the clipboard.
  await copy({});
  await press("Control+v");
  const picture = page.getByRole("img", { name: "图片 1" });
  await picture.waitFor();
  // The picture alone, without a word of text, is enough to make the button active; taking it out
  // undoes that.
  await expect.poll(() => page.locator(".btns_active").count()).toBe(1);
  await picture.hover();
  await page.getByRole("button", { name: "移除 图片 1" }).click();
  await expect.poll(() => page.locator(".btns_active").count()).toBe(0);
});

test("a dropped picture goes up with the message, a dropped text stands where it was let go", async () => {
  const { page } = gallery;
  await page.keyboard.type("ad");
  const session = await page.context().newCDPSession(page);
  const drop = async (data: object): Promise<void> => {
    // Measured for each drop, since the box may have grown with the text dropped before. Seven
    // pixels from the left lies between the a and the d.
    const { x, y, height } = (await page.locator(".ProseMirror").boundingBox()) ?? { x: 0, y: 0, height: 0 };
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      const dragged = { items: [], dragOperationsMask: 1, ...data };
      await session.send("Input.dispatchDragEvent", { type, x: x + 7, y: y + height / 2, data: dragged });
    }
  };
  await drop({ items: [{ mimeType: "text/plain", data: "b\n\nc" }] });
  await expect.poll(written).toBe("ab\n\ncd");
  await drop({ files: [fileURLToPath(new URL("../src/renderer/static/emoji/0.png", import.meta.url))] });
  await page.getByRole("img", { name: "图片 1" }).waitFor();
});
