/*
 * Writes one chosen report as a text file into the temporary folder and has the shell open it. The
 * kind number selects a section, which gathers its lines when asked: request counts, statement
 * counts and costs, log categories or the results of automatic checks. The small functions at the
 * end sort and format the figures; they share no state of their own.
 */
import { createReadStream } from "node:fs";
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { localDay } from "@/common/localTime";
import { getLogFolder } from "@/common/node/logFolder";
import { OSUtils } from "@/common/OSUtils";
import type { FileListAutomation } from "@/node/automation/filelist/FileListAutomation";
import { getSlowSqlMap, getSqlCostMap, getSqlCountMap } from "@/node/model/db_model/logger/MapperAnalyseReceiver";
import type { ShellManager } from "@/node/service/shell/ShellManager";

/**
 * The number is a count or, for slow statements, a time in milliseconds, depending on the map.
 */
type Counts = ReadonlyMap<string, number>;
type Lines = readonly string[];

type DumpSources = {
  readonly temp: string;
  readonly userData: string;
  readonly getPostMap: () => Counts;
  readonly getRenderRequestMap: () => Counts;
  readonly automation: Pick<FileListAutomation, "run">;
  readonly shell: Pick<ShellManager, "openFile">;
};

/** Shows developers what the local service has been busy with. */
export class PerformanceDumper implements ServiceOf<"PerformanceDumper"> {
  private readonly log = new Logger("PerformanceDumper");
  /**
   * Functions instead of finished lines: the figures are those of the moment of the dump, and the
   * checks run just when their section is chosen.
   */
  private readonly sections: ReadonlyMap<number, () => Lines | Promise<Lines>>;

  constructor(private readonly sources: DumpSources) {
    // Taken out of `sources` and called bare, so these two must not depend on `this`.
    const { getPostMap, getRenderRequestMap } = sources;
    this.sections = new Map<number, () => Lines | Promise<Lines>>([
      [
        1,
        () => [
          "## node进程请求后台",
          ...listCounts(getPostMap()),
          "",
          "## 渲染进程请求node进程",
          ...listCounts(getRenderRequestMap()),
          "",
        ],
      ],
      [2, () => ["## sql查询次数", ...apart(listCounts(getSqlCountMap())), ""]],
      [3, () => ["## sql耗时排行", ...apart(mostFirst(getSlowSqlMap()).map(([sql, ms]) => `${ms}ms： ${sql}`)), ""]],
      [4, () => this.describeLog()],
      [5, () => ["## sql耗时", ...apart(listCosts()), ""]],
      [6, () => this.describeChecks()],
    ]);
  }

  async dump(kind: number): Promise<void> {
    const file = join(this.sources.temp, `nimbra_performance_${Date.now()}.log`);
    const lines = await this.sections.get(kind)?.();
    // Others write to that folder too: never through a link that waits there.
    if (lines) await writeFile(file, lines.map((line) => `${line}\n`).join(""), { mode: 0o600, flag: "wx" });
    this.sources.shell.openFile(file);
  }

  private async describeLog(): Promise<Lines> {
    const title = "=============日志TAG排行===========";
    if (!OSUtils.isMacOs()) return [title, "目前仅支持Mac，不支持Windows"];
    const categories = await countCategories(getLogFolder(this.sources.userData), new Date());
    // The category keeps the colon from the log line, as in "2 [b]:".
    return [title, ...mostFirst(categories).map(([category, count]) => `${count} ${category}`)];
  }

  private async describeChecks(): Promise<Lines> {
    const results = await this.sources.automation.run();
    this.log.info("dumpAutoTestResult done");
    return ["#### 自动化测试", "## 路径构建测试", ...results.map(String)];
  }
}

/**
 * Spreads the map into a new array, so sorting leaves the source alone. Equal numbers keep the
 * map's order.
 */
const mostFirst = (counts: Counts): ReadonlyArray<readonly [string, number]> => [...counts].sort(([, a], [, b]) => b - a);
const listCounts = (counts: Counts): Lines => mostFirst(counts).map(([name, count]) => `${count}次： ${name}`);
/**
 * Puts a blank line after each entry, because statements can be long: "a", "b" become "a", "",
 * "b", "".
 */
const apart = (lines: Lines): Lines => lines.flatMap((line) => [line, ""]);

/**
 * Ordered by average, not by total: one run of 50 ms stands above two of 30 and 40 ms, whose
 * average is 35.00.
 */
const listCosts = (): Lines =>
  [...getSqlCostMap()]
    .map(([sql, cost]) => ({ sql, count: cost.count, average: cost.getAverageTime() }))
    .sort((a, b) => b.average - a.average)
    .map(({ sql, count, average }) => `${count}次, 平均耗时:${average.toFixed(2)} ms, ${sql}`);

/** Today's lines of each module that logs. */
async function countCategories(folder: string, now: Date): Promise<Counts> {
  const counts = new Map<string, number>();
  for (const name of await readdir(folder)) {
    // The prefix ends with the day, so numbered files of today are read along with the running
    // one.
    if (!name.startsWith(`vaultry.${localDay(now)}`)) continue;
    // Read line by line, so a large log is never held in memory as a whole.
    for await (const line of createInterface({ input: createReadStream(join(folder, name)) })) {
      // Splitting at single spaces gives time, level with program, "node", process number, an
      // empty piece from the double space, and then the category. Changing the layout of log lines
      // breaks this count.
      const category = line.split(" ", 6)[5];
      // Continuation lines have no sixth piece, or seldom one that begins with a bracket, and are
      // passed over.
      if (category?.startsWith("[")) counts.set(category, (counts.get(category) ?? 0) + 1);
    }
  }
  return counts;
}
