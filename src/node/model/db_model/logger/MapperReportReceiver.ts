import type { MapperEvents } from "@quorvane/mapper_sqlcipher_driver";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { isDamaged, isUnreadable } from "@/node/model/db_model/logger/databaseDamage";

const log = new Logger("MapperLogger");

/** Reports failed statements to the developers, and a file that can't be read to whoever can do something about it. */
export class MapperReportReceiver implements Pick<MapperEvents, "logQueryError"> {
  constructor(private readonly onUnreadable: () => Promise<void>) {}

  logQueryError(...[error, sql, params]: Parameters<MapperEvents["logQueryError"]>): void {
    FaultlogHelper.captureException(error);
    // Their kinds alone: the values are members' names, addresses, and what somebody has searched for.
    FaultlogHelper.captureMessage(`logQueryError query = ${sql} parameters = ${params.map((value) => typeof value).join(",")}`);
    if (isDamaged(error)) lumiq.onEvent("sqlite_malformed");
    lumiq.onEvent("sqlite_sql_error", { errorCode: error.code ?? "" });
    if (!isUnreadable(error)) return;
    log.info("logQueryError DataBaseMalformed");
    void this.onUnreadable();
  }
}
