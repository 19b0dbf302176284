import type { Cleanup } from "@/common/cleanup";
import { nodePid } from "@/common/constants/nodePid";
import { Logger } from "@/common/logsink";
import type { RegistryValues } from "@/common/node/registry";

const { key, name } = nodePid;

/** Of two local services of one user the newer goes on: the older finds its id there and gives way. */
export function guardSingleInstance(registry: RegistryValues, cleanup: Cleanup, giveWay: () => void, intervalMs = 20_000): void {
  const log = new Logger("node/singleInstance");
  const ownPid = String(process.pid);
  const report = (error: unknown): void => log.error("App:initMainLogic, addRegAttribute error", error);

  async function check(): Promise<void> {
    const pid = await registry.read(key, name);
    if (pid === "" || pid === ownPid) return;
    log.error(`another local service runs: ${pid}, this one is ${ownPid}`);
    giveWay();
  }

  function watch(): void {
    const timer = setInterval(() => void check().catch(report), intervalMs);
    cleanup.add(() => clearInterval(timer));
  }

  // Only then: where a full disk keeps the id from being written, that of an earlier service stands for good.
  registry.write(key, name, ownPid).then(watch, report);
}
