/*
 * Checks the text of the dumps by running a real dumper over fixed sources and a temporary folder.
 * The `dump` helper picks up the path handed to the mocked shell and reads that file back. Most
 * expectations compare the complete text, so blank lines and order count too.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { localDay } from "@/common/localTime";
import { TestCase } from "@/node/automation/TestCase";
import { mapperAnalyseReceiver } from "@/node/model/db_model/logger/MapperAnalyseReceiver";
import { PerformanceDumper } from "@/node/service/reporter/PerformanceDumper";

async function dump(kind: number, prepare?: (folder: string) => Promise<void>): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "nb-dump-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  // Log files have to lie in the folder before the dumper reads it.
  await prepare?.(folder);
  const openFile = vi.fn<(path: string) => void>();
  const failed = new TestCase("路径");
  failed.setResult("ERROR");
  failed.setDesciption("no store");
  const dumper = new PerformanceDumper({
    temp: folder,
    userData: folder,
    // Given with the smaller count first, so the expected order can come from sorting alone.
    getPostMap: () => new Map([["disk/home", 1], ["disk/list", 3]]), // prettier-ignore
    getRenderRequestMap: () => new Map([["RoomManager.list", 2]]),
    automation: { run: async () => [new TestCase("名称"), failed] },
    shell: { openFile },
  });
  await dumper.dump(kind);
  // The file name contains the time, so the path is taken from the call to the shell. Without such
  // a call the read fails, and the test with it.
  return readFile(openFile.mock.lastCall?.[0] ?? "", "utf8");
}

test("requests are listed most first", async () => {
  expect(await dump(1)).toBe(
    "## node进程请求后台\n3次： disk/list\n1次： disk/home\n\n## 渲染进程请求node进程\n2次： RoomManager.list\n\n",
  );
});

test("statements are listed by what they cost on average", async () => {
  // "select a" costs 70 ms in total but (30 + 40) / 2 = 35 on average, so "select b" with its
  // single 50 must lead. A sort by total would turn them round.
  for (const ms of [30, 40]) mapperAnalyseReceiver.logQuerySlow?.(ms, "select a", []);
  mapperAnalyseReceiver.logQuerySlow?.(50, "select b", []);
  expect(await dump(5)).toBe("## sql耗时\n1次, 平均耗时:50.00 ms, select b\n\n2次, 平均耗时:35.00 ms, select a\n\n\n");
});

test("log lines of today are counted by category, on a Mac only", async () => {
  expect(await dump(4)).toContain("目前仅支持Mac，不支持Windows");
  vi.stubEnv("NB_PLATFORM_BRANCH", "mac");
  onTestFinished(() => void vi.unstubAllEnvs());
  const text = await dump(4, async (folder) => {
    // The two spaces before the category matter: they make an empty fifth piece, and the category
    // becomes the sixth. The line " more text" has too few pieces and is not counted.
    const line = (category: string): string =>
      `[2026-01-01T00:00:00.000 INFO]<Vaultry[local]-[3.0.0] node 7>  [${category}]: text\n`;
    await mkdir(join(folder, "NimbraLocalLog"));
    await writeFile(
      join(folder, "NimbraLocalLog", `vaultry.${localDay(new Date())}.log`),
      line("a") + line("b") + line("b") + " more text\n",
    );
    // A file of another day, whose category must not appear in the result.
    await writeFile(join(folder, "NimbraLocalLog", "vaultry.20010101.log"), line("old"));
  });
  expect(text).toBe("=============日志TAG排行===========\n2 [b]:\n1 [a]:\n");
});

test("the checks' results are shown with their details", async () => {
  expect(await dump(6)).toBe(
    "#### 自动化测试\n## 路径构建测试\n" +
      "\n测试用例: 名称\n通过：SUCCESS\n详细：\n\n" +
      "\n测试用例: 路径\n通过：ERROR\n详细：no store\n\n",
  );
});
