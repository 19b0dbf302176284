import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { DisplayClipboard } from "@/desktop/system/clipboard";
import { XSelection } from "@/desktop/system/xSelection";

let server: ChildProcess;
let selection: XSelection;
let clipboard: DisplayClipboard;
let display: string;

beforeAll(async () => {
  display = `:${1000 + (process.pid % 20_000)}`;
  server = spawn("Xvfb", [display, "-displayfd", "3", "-screen", "0", "640x480x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  await new Promise((resolve) => server.stdio[3]?.once("data", resolve)); // it tells its number when it is ready
  selection = await XSelection.connect(display);
  clipboard = new DisplayClipboard(selection, display);
});

afterAll(() => {
  selection.close();
  server.kill();
});

const fetch = async (type: string): Promise<Buffer> => {
  const program = spawn("xclip", ["-selection", "clipboard", "-display", display, "-o", "-t", type]);
  const parts: Buffer[] = [];
  for await (const part of program.stdout) parts.push(part as Buffer);
  return Buffer.concat(parts);
};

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
  expect(String(await fetch("text/uri-list"))).toBe("file:///tmp/a%20b%23%25.txt\r\n");
  expect(String(await fetch("nimbraCardUrl"))).toBe("tknimbra://x");
  expect((await fetch("image/png")).equals(picture)).toBe(true);
  expect(clipboard.readFiles()).toEqual(["/tmp/a b#%.txt"]);
  expect(clipboard.has("Halyx Message")).toBe(false);
});

test("a copy by another program removes all that we had put on", async () => {
  await clipboard.write({ text: "ours", formats: { card: Buffer.from("1") }, files: ["Nimbra:Empty"] });
  expect(clipboard.readFiles()).toEqual(["Nimbra:Empty"]);
  execFileSync("xclip", ["-selection", "clipboard", "-display", display, "-i"], {
    input: "theirs",
    stdio: ["pipe", "ignore", "ignore"], // it stays behind to serve the text
  });
  await expect.poll(() => selection.isOwned).toBe(false);
  expect([clipboard.readText(), clipboard.has("card"), clipboard.readFiles()]).toEqual(["theirs", false, []]);
});
