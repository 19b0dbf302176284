import type { MapperEvents } from "@quorvane/mapper_sqlcipher_driver";
import { mapperAnalyseReceiver } from "@/node/model/db_model/logger/MapperAnalyseReceiver";
import { mapperCommonLogReceiver, mapperVerboseLogReceiver } from "@/node/model/db_model/logger/MapperCommonLogReceiver";
import { MapperReportReceiver } from "@/node/model/db_model/logger/MapperReportReceiver";

type Receiver = Partial<MapperEvents>;

/** The logger of a mapper connection: hands each event to its receivers, in their order. */
export class MapperLogger implements MapperEvents {
  constructor(private readonly receivers: readonly Receiver[]) {}

  logQuery = this.tell("logQuery");
  logQueryError = this.tell("logQueryError");
  logQuerySlow = this.tell("logQuerySlow");
  logSchemaBuild = this.tell("logSchemaBuild");
  logMigration = this.tell("logMigration");
  log = this.tell("log");

  private tell<Name extends keyof MapperEvents>(name: Name): MapperEvents[Name] {
    return ((...args: Parameters<MapperEvents[Name]>) => {
      for (const receiver of this.receivers) (receiver[name] as ((...given: typeof args) => void) | undefined)?.(...args);
    }) as MapperEvents[Name];
  }
}

/** A developer who starts the program with NB_LOG_SQL=1 finds the statements in the log, with "all" every single one. */
export function createMapperLogger(onUnreadable: () => Promise<void>): MapperLogger {
  const report = new MapperReportReceiver(onUnreadable);
  const wish = process.env["NB_LOG_SQL"];
  if (!wish) return new MapperLogger([report]);
  const verbose = wish === "all" ? [mapperVerboseLogReceiver] : [];
  return new MapperLogger([report, mapperCommonLogReceiver, ...verbose, mapperAnalyseReceiver]);
}
