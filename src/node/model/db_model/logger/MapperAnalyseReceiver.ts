import type { MapperEvents } from "@quorvane/mapper_sqlcipher_driver";
import { normalizeSql } from "@/node/model/db_model/logger/normalizeSql";

/** What the slow runs of a statement have cost. */
class SqlCost {
  count = 1;

  constructor(public totalTime: number) {}

  getAverageTime(): number {
    return this.totalTime / this.count;
  }
}

const slowMs = 20;
const counts = new Map<string, number>();
const slowest = new Map<string, number>();
const costs = new Map<string, SqlCost>();

/** How often each statement was started, over all connections of the process. */
export const getSqlCountMap = (): ReadonlyMap<string, number> => counts;
/** The longest time in ms of each slow statement, by its whole text. */
export const getSlowSqlMap = (): ReadonlyMap<string, number> => slowest;
export const getSqlCostMap = (): ReadonlyMap<string, SqlCost> => costs;

/** For developers: counts and times of statements, which the performance dump shows. */
export const mapperAnalyseReceiver: Partial<MapperEvents> = {
  logQuery(sql) {
    const key = normalizeSql(sql);
    counts.set(key, (counts.get(key) ?? 0) + 1);
  },
  logQuerySlow(timeMs, sql) {
    if (timeMs > slowMs) slowest.set(sql, Math.max(timeMs, slowest.get(sql) ?? 0));
    const key = normalizeSql(sql);
    const cost = costs.get(key);
    if (!cost) costs.set(key, new SqlCost(timeMs));
    else Object.assign(cost, { count: cost.count + 1, totalTime: cost.totalTime + timeMs });
  },
};
