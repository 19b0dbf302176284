import { join } from "node:path";
import { nodePid } from "@/common/constants/nodePid";
import { Logger } from "@/common/logsink";
import type { Desktop } from "@/desktop/types";
import { kill, lookup } from "@/main/service/taskscan";

/** A local service that hangs outlives a shell that was killed, and keeps its stores open. The next start ends it first. */
export async function endLeftService({ app, windowsApi }: Pick<Desktop, "app" | "windowsApi">): Promise<void> {
  const log = new Logger("endLeftService");
  const stores = join(app.path("userData"), "sqlite3");
  try {
    const pid = Number(await windowsApi.readRegAttribute(nodePid.key, nodePid.name));
    // The system may have given the number to another program meanwhile, even to the service of another profile.
    if (!Number.isInteger(pid) || pid < 2 || !(await lookup(pid, stores))) return;
    log.warn(`the local service ${pid} of an earlier start is ended`);
    await kill(pid, stores, 5_000);
  } catch (error) {
    log.error("a local service of an earlier start may still run:", error);
  }
}
