import { readdirSync } from "node:fs";
import { join } from "node:path";
import { Logger } from "@/common/logsink";
import { markStore } from "@/common/node/storeMark";
import type { App } from "@/desktop/types";
import type { ShellModule } from "@/main/lib/ShellModule";

/** Has stores replaced by new ones. The local service, which alone opens them, does it when it opens them next. */
export class DBFatalErrorHelper implements ShellModule<"DBFatalErrorHelper"> {
  private readonly log = new Logger("DBFatalErrorHelper");

  constructor(private readonly app: Pick<App, "path" | "quit">) {}

  /** Those of the accounts. The public one is replaced only when it is damaged itself, which the service notices. */
  removeDBFile(): void {
    this.mark((name) => !name.startsWith("public"));
  }

  /** After a sign-out for the stores' sake. */
  renewAllStores(): void {
    this.mark(() => true);
  }

  quitApp(): void {
    this.log.info("quitApp");
    this.app.quit();
  }

  private mark(isMeant: (name: string) => boolean): void {
    const folder = join(this.app.path("userData"), "sqlite3");
    try {
      for (const name of readdirSync(folder)) if (name.endsWith(".sqlite") && isMeant(name)) markStore(join(folder, name));
    } catch (error) {
      this.log.error("removeDBFile error : ", error);
    }
  }
}
