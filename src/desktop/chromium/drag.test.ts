import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import { TestDesktop, testPage } from "@/desktop/chromium/testDesktop.fixture";
import { eventually, TestDisplay } from "@/desktop/testDisplay.fixture";
import type { AppWindow } from "@/desktop/types";

const html = `<!doctype html><title>test</title><body style="height: 100vh">
  <div draggable="true" style="width: 100px; height: 100px; background: teal"></div>`;

/** Gives every drag of its own to the shell, and takes whatever comes. Only our own windows may move: others would take the file away. */
const script = `(effect) => {
  addEventListener("dragstart", (event) => { event.preventDefault(); desktop.send("drag"); });
  addEventListener("dragover", (event) => { event.preventDefault(); event.dataTransfer.dropEffect = effect; window.looks++; });
  addEventListener("drop", (event) => {
    event.preventDefault();
    window.dropped = [event.dataTransfer.files[0]?.name, event.dataTransfer.getData("nb_ids")];
  });
}`;

let display: TestDisplay;
let fixture: TestDesktop;
let other: TestDesktop;

beforeAll(async () => {
  display = await TestDisplay.start();
  [fixture, other] = await Promise.all([TestDesktop.start(html, display.name), TestDesktop.start(html, display.name)]);
});

afterEach(() => [fixture, other].forEach((one) => one.closeWindows()));

afterAll(async () => {
  await Promise.all([fixture.close(), other.close()]);
  await display.close();
  expect([...fixture.faults, ...other.faults]).toEqual([]);
});

async function open({ desktop }: TestDesktop, x: number, effect: "copy" | "move"): Promise<AppWindow> {
  const window = desktop.windows.create({ x, y: 100, width: 300, height: 300 });
  await window.page.load(testPage);
  await window.page.run(`(${script})("${effect}")`);
  window.show();
  await eventually(() => expect(window.isFocused()).toBe(true));
  return window;
}

test("a file goes from a page into another program, and within our own windows with what pages say of it", async () => {
  const file = join(fixture.folder, "会议 #1.txt");
  await writeFile(file, "text");
  const source = await open(fixture, 50, "move");
  const own = await open(fixture, 400, "move");
  const foreign = await open(other, 750, "copy");
  let begun = 0;
  const ends: number[] = [];
  const undo = fixture.desktop.channels.on("drag", ({ window }) => {
    begun++;
    const icon = join(fixture.folder, "icon.svg");
    void fixture.desktop.drag.start(window, { file, icon, data: { nb_ids: '["1"]' } }).then(() => ends.push(1));
  });
  onTestFinished(undo);
  for (const [target, x] of [
    [own, 500],
    [foreign, 850],
    [source, 200],
  ] as const) {
    const count = ends.length;
    await target.page.run("window.looks = 0");
    const from = [70 + 30 * count, 150] as const; // two presses in one place are a double click
    await display.drag(
      from,
      [x, 300],
      async () => expect(await target.page.run("window.looks")).toBeGreaterThan(0),
      () => expect(begun).toBe(count + 1),
    );
    await eventually(async () => expect(await target.page.run("window.dropped")).toEqual(["会议 #1.txt", '["1"]']));
    await eventually(() => expect(ends).toHaveLength(count + 1));
  }
});
