/*
 * Runs the clipboard against a display started for these tests, with `xclip` as the other program
 * that copies and pastes. All tests share the display and the one selection, so what a test puts
 * on is still there for the next, and the first one relies on running before anything was copied.
 * After a copy by `xclip`, a test waits for `isOwned` to turn false, since the news of the loss
 * arrives later.
 */
import { execFileSync, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { DisplayClipboard } from "@/desktop/system/clipboard";
import { XSelection } from "@/desktop/system/xSelection";
import { TestDisplay } from "@/desktop/testDisplay.fixture";

let server: TestDisplay;
let display: string;
let selection: XSelection;
let clipboard: DisplayClipboard;

beforeAll(async () => {
  server = await TestDisplay.start({ windowManager: false });
  display = server.name;
  selection = await XSelection.connect(display);
  clipboard = new DisplayClipboard(selection, display);
});

afterAll(async () => {
  selection.close();
  await server.close();
});

/**
 * Answers the raw bytes that another program gets for one type, and none if the type isn't on
 * offer. Spawning leaves the event loop free for the connection behind `selection`.
 */
const fetch = async (type: string): Promise<Buffer> => {
  const program = spawn("xclip", ["-selection", "clipboard", "-display", display, "-o", "-t", type]);
  const parts: Buffer[] = [];
  for await (const part of program.stdout) parts.push(part as Buffer);
  return Buffer.concat(parts);
};

test("a clipboard that can't be read is no empty one", async () => {
  expect([clipboard.readText(), (await clipboard.snapshot()).readFiles()]).toEqual(["", []]); // nobody has put anything on
  // The selection is connected, but the name leads to no display: reading goes by the name, and a
  // failure must not look like "" or [].
  const unreachable = new DisplayClipboard(selection, ":99999");
  expect(() => unreachable.readText()).toThrow("can't be read");
  await expect(unreachable.snapshot()).rejects.toThrow("can't be read");
});

test("other programs find every kind that was put on together", async () => {
  const html = "<b title='\"'>会议 & notes</b>";
  const picture = randomBytes(700_000); // goes over in pieces
  await clipboard.write({
    text: "会议",
    html,
    image: picture,
    files: ["/tmp/a b#%.txt"],
    formats: { nimbraCardUrl: Buffer.from("tknimbra://x") },
  });
  expect(String(await fetch("UTF8_STRING"))).toBe("会议");
  expect(String(await fetch("text/html"))).toBe(html);
  // In "a b#%.txt" the space becomes %20, "#" %23 and "%" %25. This list ends an address with
  // CRLF; the GNOME one starts with the verb and has no line end after the address.
  expect(String(await fetch("text/uri-list"))).toBe("file:///tmp/a%20b%23%25.txt\r\n");
  expect(String(await fetch("x-special/gnome-copied-files"))).toBe("copy\nfile:///tmp/a%20b%23%25.txt");
  expect(String(await fetch("nimbraCardUrl"))).toBe("tknimbra://x");
  expect((await fetch("image/png")).equals(picture)).toBe(true);
  expect(clipboard.readFiles()).toEqual(["/tmp/a b#%.txt"]);
  expect(clipboard.has("Halyx Message")).toBe(false);
});

test("of two contents put on at once, the later one stays", async () => {
  // X knows formats by atoms, and a new name has to be turned into one first, which could let the
  // second write overtake the first. The later content also replaces the earlier one whole, so
  // nothing is left under the new name.
  await Promise.all([clipboard.write({ formats: { neverNamedBefore: Buffer.from("1") } }), clipboard.write({ text: "later" })]);
  expect([String(await fetch("UTF8_STRING")), String(await fetch("neverNamedBefore"))]).toEqual(["later", ""]);
});

test("a file whose address is written wrongly does not keep the others from being pasted", async () => {
  // "%.t" is no valid escape, so the first address can't be decoded and is left out; the second
  // becomes "/tmp/a b.txt".
  const addresses = "file:///tmp/100%.txt\r\nfile:///tmp/a%20b.txt\r\n";
  await clipboard.write({ formats: { "text/uri-list": Buffer.from(addresses) } });
  expect(clipboard.readFiles()).toEqual(["/tmp/a b.txt"]);
});

test("a copy by another program removes all that we had put on", async () => {
  await clipboard.write({ text: "ours", formats: { card: Buffer.from("1") }, files: ["Nimbra:Empty"] });
  expect(clipboard.readFiles()).toEqual(["Nimbra:Empty"]);
  execFileSync("xclip", ["-selection", "clipboard", "-display", display, "-i"], {
    input: "theirs",
    stdio: ["pipe", "ignore", "ignore"], // it stays behind to serve the text
  });
  await expect.poll(() => selection.isOwned).toBe(false);
  const readAll = () => [clipboard.readText(), clipboard.has("card"), clipboard.readFiles()];
  await expect.poll(readAll).toEqual(["theirs", false, []]); // gives up after a second rather than hold up the shell
  // The snapshot must keep what it read, even after the next write has replaced the clipboard's
  // content.
  const copied = await clipboard.snapshot(["card"]);
  await clipboard.write({ text: "ours again" });
  expect([copied.readText(), copied.has("card"), copied.readFiles()]).toEqual(["theirs", false, []]);
});

test("what is lent gives way to what was there before, whoever had put it on, and to nothing newer", async () => {
  const card = { formats: { card: Buffer.from("1") } };
  const copyElsewhere = (input: string): void =>
    void execFileSync("xclip", ["-selection", "clipboard", "-display", display, "-i"], {
      input,
      stdio: ["pipe", "ignore", "ignore"],
    });
  copyElsewhere("theirs");
  await expect.poll(() => selection.isOwned).toBe(false);
  const takeBack = await clipboard.lend(card);
  // What is lent stands alone: the text from before is hidden until it is taken back, not mixed
  // with the card.
  expect([clipboard.readText(), clipboard.has("card")]).toEqual(["", true]);
  await takeBack();
  expect([String(await fetch("UTF8_STRING")), clipboard.has("card")]).toEqual(["theirs", false]);

  const takeBackLate = await clipboard.lend(card);
  copyElsewhere("newer");
  await expect.poll(() => selection.isOwned).toBe(false);
  // The card has already been replaced by "newer", so taking it back must not bring "theirs" up
  // again.
  await takeBackLate();
  await expect.poll(() => clipboard.readText()).toBe("newer");
});
