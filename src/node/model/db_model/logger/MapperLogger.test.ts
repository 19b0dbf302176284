import { afterEach, expect, test, vi } from "vitest";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { lumiq } from "@/common/lumiq";
import type { InvokeShell } from "@/node/lib/invoke";
import { createMalformedErrorCheck } from "@/node/model/db_model/logger/checkNeedShowMalformedError";
import { getSqlCostMap, getSqlCountMap } from "@/node/model/db_model/logger/MapperAnalyseReceiver";
import { createMapperLogger } from "@/node/model/db_model/logger/MapperLogger";

afterEach(() => vi.unstubAllEnvs());

const told = ["exception", "message", "sqlite_sql_error"];
const failures = [
  {
    message: "malformed",
    code: "SQLITE_CORRUPT",
    reports: ["exception", "message", "sqlite_malformed", "sqlite_sql_error", "check"],
  },
  { message: "not a database", code: "SQLITE_NOTADB", reports: [...told, "check"] },
  { message: "no such table", code: "SQLITE_ERROR", reports: told },
  { message: "", code: "SQLITE_CORRUPT", reports: told },
];
test.each(failures)('a statement that fails with $code and "$message" is reported', ({ message, code, reports }) => {
  const seen: string[] = [];
  FaultlogHelper.setReporter({
    captureException: () => seen.push("exception"),
    captureMessage: (text) => seen.push(text === "logQueryError query = select ? parameters = number,string" ? "message" : text),
    addBreadcrumb: () => {},
  });
  lumiq.setReport((name) => seen.push(name));
  const logger = createMapperLogger(async () => void seen.push("check"));
  logger.logQuery("select ?", [1]);
  logger.logQueryError(Object.assign(new Error(message), { code }), "select ?", [1, "a"]);
  expect(seen).toEqual(reports);
  expect(getSqlCountMap().size).toBe(0);
});

test("statements are counted for a developer who asks for it, whatever they compare with", () => {
  vi.stubEnv("NB_LOG_SQL", "1");
  const logger = createMapperLogger(async () => {});
  for (const a of [1, 2]) logger.logQuery(`SELECT * FROM t WHERE a = ${a} AND b IN (1, ${a}) ORDER BY c`, []);
  for (const timeMs of [10, 30]) logger.logQuerySlow(timeMs, "SELECT 1", []);
  expect([...getSqlCountMap()]).toEqual([["SELECT * FROM t WHERE a = ? AND b IN ? ORDER BY c", 2]]);
  expect(getSqlCostMap().get("SELECT 1")?.getAverageTime()).toBe(20);
});

const shows = [
  { name: "to the user", isAutoRun: false, mayShow: true, opened: 1 },
  { name: "not after a start at login", isAutoRun: true, mayShow: true, opened: 0 },
  { name: "not again within two days", isAutoRun: false, mayShow: false, opened: 0 },
];
test.each(shows)("a damaged store is shown $name", async ({ isAutoRun, mayShow, opened }) => {
  const invokeShell = vi.fn(async () => isAutoRun);
  const claimWindow = vi.fn(async () => mayShow);
  await createMalformedErrorCheck(invokeShell as unknown as InvokeShell, { claimWindow })();
  const windows = (invokeShell.mock.calls as unknown[][]).filter(([method]) => method === "mainService.openFatalErrorWindow");
  expect(windows).toEqual(Array(opened).fill(["mainService.openFatalErrorWindow", ["SQLITE_DB_IMAGE_DAMAGE"]]));
  expect(claimWindow).toHaveBeenCalledTimes(isAutoRun ? 0 : 1); // a window that was never shown must not hold back the next
});
