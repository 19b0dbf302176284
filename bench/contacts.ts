/*
 * Grows a department of 10,000 members, opens the address book from the main window and times how
 * soon the members' rows appear after a click on the department. Each round loads the page afresh,
 * clicks, and then asks the local service for the same members directly, which gives the ratio.
 * The time is taken inside the page by a listener that has to be set after the reload and before
 * the click, since a reload drops everything in the page's globals.
 */
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { newProfile, pageNamed, startNimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";

const memberCount = 10_000;
const rounds = 11;

/** A large department as it opens in the address book. */
export async function* measureContacts(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const nimbra = await startNimbra({ profile });
  try {
    const { control, mainWindow, browser } = nimbra;
    await control.growDirectory(1, memberCount);
    // The last department in the list is taken for the one that was just grown.
    const department = (await control.departments()).at(-1)!;
    await mainWindow.getByRole("button", { name: "更多" }).first().click();
    await mainWindow.getByText("通讯录", { exact: true }).click();
    // The address book may open as either of two pages. The first one found is used, and only if
    // both searches fail does this reject.
    const page = await Promise.any(["contactAdmin.html", "contact.html"].map((name) => pageNamed(browser, name)));
    await page.getByText(department.name, { exact: true }).first().waitFor({ timeout: 120_000 });
    yield* measureOpening(page, department);
  } finally {
    await nimbra.quit();
    await rm(profile, { recursive: true, force: true });
  }
}

async function* measureOpening(page: Page, { id, name }: { readonly id: string; readonly name: string }): AsyncGenerator<Figure> {
  const opened: number[] = [];
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    // A department is read when it is first opened: the tree has to be a new one.
    await page.reload();
    const row = page.locator("[role=treeitem]", { has: page.getByText(name, { exact: true }) });
    await row.waitFor();
    await sleep(1_000); // the sync that each opening begins is over
    await page.evaluate(timeOpening);
    await row.click();
    // Waits for the promise that the listener left in the page, so it settles only after the rows
    // have been painted.
    const openedMs = await page.evaluate<number>("opened");
    await sleep(500);
    const bareMs = await page.evaluate(timeBareCall, id);
    if (round === 0) continue; // warms both up
    opened.push(openedMs);
    ratios.push(openedMs / bareMs);
  }
  yield { name: "department of 10,000 members from the click to its first rows", value: median(opened), unit: "ms" };
  yield { name: "  against the bare service call for these members", value: median(ratios), unit: "times", most: 1.5 };
}

/** Until a frame with rows below the department has been painted. */
function timeOpening(): void {
  const around = globalThis as any;
  around.opened = new Promise<number>((resolve) => {
    const begin = ({ timeStamp }: { readonly timeStamp: number }): void => {
      const look = (): void => {
        // Rows of this department are known by the size of their set, which is the number of
        // members. It is written out because this function runs in the page without the module's
        // constants, so a change of memberCount has to be made here too.
        if (!around.document.querySelector("[role=treeitem][aria-setsize='10000']")) around.requestAnimationFrame(look);
        else setTimeout(() => resolve(performance.now() - timeStamp));
      };
      around.requestAnimationFrame(look);
    };
    // Listens in the capture phase on the window, so it gets the click even if the row's own
    // handler stops it from spreading.
    around.addEventListener("click", begin, { capture: true, once: true });
  });
}

async function timeBareCall(partyId: string): Promise<number> {
  const { desktop } = globalThis as any;
  const { NODE_SVR_PORT: port } = await desktop.getGlobal("BaseController").getConfig();
  const body = new URLSearchParams({
    method: "PartyManager.getUsers",
    params: JSON.stringify([[partyId]]),
    httpIpcToken: String(desktop.getGlobal("httpIpcToken")),
    requestTime: String(Date.now()),
  });
  const startedAt = performance.now();
  await (await fetch(`http://127.0.0.1:${port}/invoke`, { method: "POST", body })).json();
  return performance.now() - startedAt;
}
