/*
 * Measures two things about a running shell: how many megabytes it grows over 300 windows, and how
 * long a notice needs from the servers to a page. The growth is counted in a process of its own
 * that prints the number; the notices go through the standins into the main window, where a
 * listener notes when each arrives. Sending and arrival are read from two clocks, so their
 * difference is taken out before the median.
 */
import { execFile } from "node:child_process";
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { entryFile } from "@/common/entryFile";
import { NoticeType, NotifyType } from "@/common/wire/notices";
import { startStandins } from "../standins/index";
import { newProfile, startNimbra } from "../tests/nimbra";
import { clockDifference, now } from "./eventDelay";
import { median, type Figure } from "./figure";

const windowCount = 300;
const noticeCount = 200;

/** What the shell costs people who leave the program open for weeks, and how fast it passes on what changes. */
export async function* measureShell(): AsyncGenerator<Figure> {
  const grown = await openManyWindows();
  yield { name: `growth of the shell after ${windowCount} windows`, value: grown, unit: "MB", most: 10 };
  yield { name: "notice from the server to a page, median", value: await measureNotices(), unit: "ms", most: 10 };
}

async function openManyWindows(): Promise<number> {
  const profile = await newProfile();
  try {
    const program = [fileURLToPath(entryFile("benchManyWindows")), profile, String(windowCount)];
    return Number((await promisify(execFile)(process.execPath, program)).stdout);
  } finally {
    await rm(profile, { recursive: true, force: true });
  }
}

async function measureNotices(): Promise<number> {
  const profile = await newProfile();
  const standins = await startStandins({ profile });
  try {
    const nimbra = await startNimbra({ profile });
    try {
      const { vid } = await standins.control.halyx();
      return await timeNotices(nimbra.mainWindow, (notice) => standins.control.sendNotice(vid, notice));
    } finally {
      await nimbra.quit();
    }
  } finally {
    // The program quits before its servers close, and the profile goes last, since both were
    // started on it.
    await standins.close();
    await rm(profile, { recursive: true, force: true });
  }
}

async function timeNotices(page: Page, send: (notice: object) => Promise<number>): Promise<number> {
  await page.evaluate(() => {
    const around = globalThis as any;
    around.now = () => performance.timeOrigin + performance.now();
    around.heard = [];
    around.desktop.on("receiveRecentNoticeInfo", () => around.heard.push(around.now()));
  });
  const notice = { notify_type: NotifyType.drive, msg_detail: JSON.stringify({ type: NoticeType.recentFilesChanged }) };
  while ((await send(notice)) === 0) await sleep(50); // the socket is not open yet
  // Half a second for notices of the opening phase to arrive; a late one after the reset would
  // shift the pairs of times below.
  await sleep(500);
  await page.evaluate("heard.length = 0");
  const sentAt: number[] = [];
  for (let n = 0; n < noticeCount; n++) {
    sentAt.push(now());
    await send(notice);
    await sleep(5);
  }
  while ((await page.evaluate<number>("heard.length")) < noticeCount) await sleep(10);
  const heardAt = await page.evaluate<number[]>("heard");
  const ahead = await clockDifference((code) => page.evaluate<number>(code));
  // Times are paired by position, so the nth arrival must belong to the nth notice. Sent at 1,000
  // and heard at 1,009 by a page clock that is 2 ms ahead, a notice took 7 ms.
  return median(heardAt.map((at, n) => at - ahead - (sentAt[n] as number)));
}
