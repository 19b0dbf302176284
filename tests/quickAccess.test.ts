/*
 * Drags documents and folders with real mouse steps in the documents window and checks what quick
 * access shows before and after the button is released. The steps build on each other: the first
 * drag pins a document, the second puts a folder before it, and the later drags drop documents
 * into that folder. The button stays down between grab and mouse.up, so each grab needs its
 * release before the next one.
 */
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { SpaceType } from "../src/common/wire/spaces";
import { documentNamed, documentsOf } from "./documentsOnView";
import { boxOf, rowOf } from "./filesOnView";
import { invokeFrom, pageNamed, startForTest } from "./nimbra";

test("documents, also one of a template, are dragged to quick access, and into the folders there", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow: page, browser, control } = nimbra;
  const { vid } = await control.halyx();
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  for (const name of ["周报", "预算"]) await invokeFrom(page, "FileOperator.createWord", name, "", own, own, "", 1);
  await control.addFile(vid, own, "资料", { kind: 1 });
  await page.evaluate(() => (globalThis as any).desktop.getGlobal("mainProcessModule").LettrioWindowController.openMainWindow());
  const window = await pageNamed(browser, "lettrio.html");
  const documents = await documentsOf(nimbra);
  await window.getByRole("button", { name: "更多模板" }).click();
  await window.getByRole("button", { name: "会议纪要", exact: true }).click();
  const made = await documentNamed(documents, "会议纪要");
  // The template's text shows that the new document has loaded before the window goes back to the
  // list.
  await made.frameLocator("iframe").getByText("一、背景").waitFor();
  await window.getByRole("button", { name: "返回" }).click();

  const pins = window.locator(".lettrio_pins li");
  const pinned = async () => (await pins.allTextContents()).map((name) => name.trim());
  // Hovering puts the pointer on the row, and mouse.down then presses wherever the pointer is, so
  // the order matters.
  const grab = async (row: Locator) => {
    await row.hover({ position: { x: 50, y: 16 } }); // waits until it is at rest: a list that has just opened may be drawn anew
    await window.mouse.down();
  };
  // Moves to the middle of the place in 9 steps, so that the page gets a series of move events as
  // in a real drag: a box at x 10 with width 40 is met at x 30.
  const over = async (place: Locator) => {
    const { x, y, width, height } = await boxOf(place);
    await window.mouse.move(x + width / 2, y + height / 2, { steps: 9 });
  };
  await rowOf(window, "周报").waitFor();
  await grab(rowOf(window, "周报"));
  await over(window.getByText("拖拽或从Nimbra选择"));
  // The pin is shown while the button is still down; the message after the release tells that it
  // was really added.
  await expect.poll(pinned).toEqual(["周报"]);
  await window.mouse.up();
  await window.getByText("已添加").waitFor();

  await window.getByRole("button", { name: "添加到快速访问" }).click();
  const picker = window.getByRole("dialog");
  await picker.getByRole("option").first().dblclick();
  await picker.getByText("资料").waitFor();
  await grab(picker.getByRole("option").filter({ hasText: "资料" }));
  // Leads the pointer out of the dialog first, and only then onto the pins.
  await window.mouse.move(500, 10, { steps: 20 });
  await over(pins.first());
  await expect.poll(pinned).toEqual(["资料", "周报"]); // the others have made room
  await window.mouse.up();
  // The same order as before the release: the drop has kept the place that was shown during the
  // drag.
  await expect.poll(pinned).toEqual(["资料", "周报"]);
  await picker.getByRole("button", { name: "取消" }).click();

  await grab(rowOf(window, "预算"));
  // The first pin is the folder by now, so the drop goes into it. The member's own document is
  // reported as moved, the colleague's below as added.
  await over(pins.first());
  await window.mouse.up();
  await window.getByText("已移动到资料").waitFor();
  // Counts from 0, so this is the fourth named row; a change in the listed documents can shift it.
  await grab(window.locator("[role=row]:has([data-name])").nth(3)); // a colleague's
  await over(pins.first());
  await window.mouse.up();
  await window.getByText("已添加到资料").waitFor();

  await grab(rowOf(window, "会议纪要"));
  await over(pins.first());
  // Holding the document over the pinned folder opens the picker without a release, and the drop
  // then goes into the picker's list.
  await picker.waitFor();
  await over(picker.getByRole("listbox"));
  await window.mouse.up();
  await picker.getByText("会议纪要").waitFor();
  // The three are the two documents dropped on the pin and the one dropped just now.
  expect(await picker.getByRole("option").count()).toBe(3);
  await rowOf(window, "预算").waitFor(); // it has a place now, and stays listed
  expect(await pinned()).toEqual(["资料", "周报"]);
});
