import { nodePid } from "@/common/constants/nodePid";
import { Logger } from "@/common/logsink";
import type { WindowsApi } from "@/desktop/types";
import { kill, lookup } from "@/main/lib/taskscan";

/** A local service that hangs outlives a shell that was killed, and keeps its stores open. The next start ends it first. */
export async function endLeftService(registry: Pick<WindowsApi, "readRegAttribute">): Promise<void> {
  const log = new Logger("main/common/child");
  try {
    const pid = Number(await registry.readRegAttribute(nodePid.key, nodePid.name));
    // The system may have given the number to another program meanwhile.
    if (!Number.isInteger(pid) || pid < 2 || !/^\w+ Node$/.test(await lookup(pid))) return;
    log.warn(`the local service ${pid} of an earlier start is ended`);
    await kill(pid, 5_000);
  } catch (error) {
    log.error("a local service of an earlier start may still run:", error);
  }
}
