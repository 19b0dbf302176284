/*
 * Types single keys into a long message on a blackboard page and takes the time from each key
 * event until the frame after it has been painted. The same text stands in a bare editable element
 * on the same page, and both fields are typed into in each round, so that the load of the machine
 * bears on both alike. One listener in the page collects the times of either field in a shared
 * list, which typeIn has to empty before it types.
 */
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { newProfile, pageNamed, startNimbra, type Nimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";

const rounds = 9;
const keysInRound = 25;
const sentence = "这批料周三到，密封圈换成硬度五十五的。 ";

/** A key in a long message: how soon its sign is painted, against the same text in an element that is only editable. */
export async function* measureEditor(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const nimbra = await startNimbra({ profile });
  try {
    const page = await openBoard(nimbra);
    const editor = page.locator(".ProseMirror");
    await editor.click();
    // The sentence has 20 signs; 200 of them make 4,000, which are cut to 3,900.
    await page.keyboard.insertText(sentence.repeat(200).slice(0, 3_900));
    await page.evaluate(prepare, await editor.textContent());
    const bare = page.locator("#bare");

    const times: number[] = [];
    const ratios: number[] = [];
    for (let round = 0; round <= rounds; round += 1) {
      const [own, plain] = [await typeIn(page, editor), await typeIn(page, bare)];
      if (round === 0) continue; // warms both up
      times.push(own);
      // The ratio is taken within a round, so a slow spell of the machine largely cancels out.
      ratios.push(own / plain);
    }
    yield { name: "a key in a message of 3,900 signs, until it is painted", value: median(times), unit: "ms" };
    yield { name: "  against a bare editable element", value: median(ratios), unit: "times", most: 1.5 };
  } finally {
    await nimbra.quit();
    await rm(profile, { recursive: true, force: true });
  }
}

async function openBoard({ control, mainWindow, browser }: Nimbra): Promise<Page> {
  const [board] = await control.boardsOf((await control.halyx()).vid);
  if (!board) throw new Error("the sample has a board at the least");
  await mainWindow.evaluate(() =>
    (globalThis as any).desktop.getGlobal("mainProcessModule").ChalkraWindowController.openMainWindow(),
  );
  const page = await pageNamed(browser, "blackboard.html");
  // The welcome may come up at a moment nobody can foretell; the handler clicks it away when it
  // stands in the way of an action.
  await page.addLocatorHandler(page.getByRole("button", { name: "开始使用" }), (welcome) => welcome.click());
  await page.waitForSelector("#blackboard_platform");
  await page.evaluate((place) => void ((globalThis as any).location.hash = place), `/board/${board.id}/0/0`);
  return page;
}

async function typeIn(page: Page, field: Locator): Promise<number> {
  await field.click();
  await page.keyboard.press("Control+End");
  // Control and End are keys too and have been timed by the same listener; this drops them and
  // what the other field has left.
  await page.evaluate("painted.length = 0");
  for (let key = 0; key < keysInRound; key += 1) {
    await page.keyboard.press("a");
    await sleep(20);
  }
  return median(await page.evaluate<number[]>("painted"));
}

/** Puts the bare element above the page, and takes the time of every key from then on. */
function prepare(text: string | null): void {
  const around = globalThis as any;
  const bare = around.document.createElement("div");
  Object.assign(bare, { id: "bare", contentEditable: "true", textContent: text });
  bare.style.cssText = "position: fixed; inset: 60px 0 auto 240px; height: 200px; overflow: auto; white-space: pre-wrap";
  around.document.body.append(bare);
  around.painted = [];
  // A task set from within a frame callback runs after that frame, so the time takes in layout and
  // painting. The event's timeStamp and performance.now() run on the same clock.
  const take = ({ timeStamp }: { readonly timeStamp: number }): void =>
    around.requestAnimationFrame(() => setTimeout(() => around.painted.push(performance.now() - timeStamp)));
  // Capturing at the window comes before the handlers of the editor, which could otherwise stop
  // the event unseen.
  around.addEventListener("keydown", take, true);
}
