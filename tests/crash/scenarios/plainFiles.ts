/*
 * Writes the log and two preferences in a fixed order until killed, and checks that none of them
 * falls behind what was told. The order carries the check: log line, sealed value, step, then the
 * telling.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { DailyFiles } from "@/common/node/DailyFiles";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";
import type { Scenario } from "../scenario";

const openPreference = (folder: string): Preference => new Preference(folder, new Sealer(folder));
const openLog = (folder: string): DailyFiles =>
  new DailyFiles(join(folder, "log"), "vaultry", { sizeBytes: 100_000, fullFiles: 1000, days: 10 });
/**
 * The sign takes three bytes in UTF-8, so a line has about 15,000 bytes and the seventh passes the
 * 100,000 of a file.
 */
const long = "值".repeat(5_000);

/** Preferences, a sealed one among them, and the log, which outgrows its file now and then. */
export const scenario: Scenario = {
  async work(folder, tell) {
    const [preference, log] = [openPreference(folder), openLog(folder)];
    for (let step = ((await preference.get<number>("step")) ?? 0) + 1; ; step += 1) {
      log.write(`step ${step} ${long}`);
      await log.flush();
      // Stored before the step, so a kill between the two leaves, say, session 8 beside step 7,
      // but never the reverse.
      await preference.set("nimbra_sid", `${step} ${long}`);
      await preference.set("step", step);
      tell(String(step));
    }
  },

  async check(folder, told) {
    const preference = openPreference(folder);
    const promised = Number(told.at(-1) ?? 0);
    const step = (await preference.get<number>("step")) ?? 0;
    // parseInt stops at the space, so "8 值值" gives 8.
    const session = Number.parseInt((await preference.get<string>("nimbra_sid")) ?? "0", 10);
    if (step < promised || session < step) throw new Error(`step ${promised} was kept, now there are ${step} and ${session}`);
    // Listed after the preferences have been opened and read, so by then no numbered file may
    // remain.
    const left = (await readdir(folder)).filter((name) => /^Constants\.json\.\d+$/.test(name));
    if (left.length > 0) throw new Error(`left behind: ${left.join()}`);

    // With nothing told, the log folder may not exist yet.
    const files = promised > 0 ? await readdir(join(folder, "log")) : [];
    const texts = await Promise.all(files.map((file) => readFile(join(folder, "log", file), "utf8")));
    // The sign after the number is required, so a line cut off within its number doesn't count.
    const logged = new Set(Array.from(texts.join("\n").matchAll(/step (\d+) 值/g), ([, number]) => number));
    const lost = told.filter((number) => !logged.has(number));
    if (lost.length > 0) throw new Error(`lines lost: ${lost.join()}`);
  },
};
