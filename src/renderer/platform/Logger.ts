import { Logger as CommonLogger } from "@/common/logsink";
import { version } from "@/common/packageFacts";

/** Writes the lines of page modules. Their head tells them from those of the modules that every process shares. */
export class Logger extends CommonLogger {
  constructor(category?: string) {
    super(category, () => `<Vaultry[${version}] renderer ${window.desktop.facts.processId}> `);
  }
}
