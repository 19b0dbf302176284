import type { MapperEvents } from "@quorvane/mapper_sqlcipher_driver";
import { Logger } from "@/common/logsink";

const log = new Logger("MapperCommonLogReceiver");
const slowMs = 100;

const statement = (sql: string, params: readonly unknown[]): string => `query = ${sql} parameters = ${params.join(",")}`;

/** For developers: what the mapper does, in the log. */
export const mapperCommonLogReceiver: Partial<MapperEvents> = {
  logQueryError: (error, sql, params) => log.error(`logQueryError ${statement(sql, params)}`, error),
  logQuerySlow(timeMs, sql, params) {
    if (timeMs > slowMs) log.warn(`logQuerySlow time = ${timeMs} ${statement(sql, params)}`);
  },
  logMigration: (message) => log.info(`logMigration message = ${message}`),
};

/** Every statement too. */
export const mapperVerboseLogReceiver: Partial<MapperEvents> = {
  logQuery: (sql, params) => log.info(`logQuery ${statement(sql, params)}`),
  logSchemaBuild: (message) => log.info(`logSchemaBuild message = ${message}`),
  log: (level, message) => log.info(`log level = ${level} message = ${message}`),
};
