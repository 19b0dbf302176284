import { appendFileSync, mkdirSync } from "node:fs";
import { appendFile, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { EOL } from "node:os";
import { join } from "node:path";
import { localDay } from "@/common/localTime";
import { ConsoleLogger } from "@/common/logsink/ConsoleLogger";

export type FileLimits = { readonly sizeBytes: number; readonly days: number };

const dayMs = 86_400_000;
const terminal = new ConsoleLogger("common/logsink");

/**
 * Appends lines to one file a day, `<name>.<yyyyMMdd>.log`. A full file is kept under a number and the day goes on in a new
 * one. Nobody waits for the disk; a disk that refuses costs lines, but never the log.
 */
export class DailyFiles {
  private pending: string[] = [];
  private writing?: Promise<void>;
  private lastDay = "";
  private lostLines = 0;
  private refusal = "";

  constructor(
    private readonly folder: string,
    private readonly name: string,
    private readonly limits: FileLimits,
  ) {}

  write(line: string): void {
    this.pending.push(line + EOL);
    this.writing ??= this.writePending();
  }

  /** Completes when all that was written is in its file. */
  async flush(): Promise<void> {
    await this.writing;
  }

  /** For the last lines of a process: what still waits is in its file when this returns, or lost. */
  writeNow(): void {
    if (this.pending.length === 0) return;
    try {
      mkdirSync(this.folder, { recursive: true });
      appendFileSync(this.path(localDay(new Date())), this.pending.splice(0).join(""), { mode: 0o600 });
    } catch {}
  }

  private async writePending(): Promise<void> {
    while (this.pending.length > 0) {
      let lines: string[] | undefined;
      try {
        const file = await this.openToday();
        lines = this.pending.splice(0); // not before: what is taken out, `writeNow` can't reach
        const note = this.lostLines > 0 ? `${EOL}(${this.lostLines} lines lost: ${this.refusal})${EOL}` : "";
        await appendFile(file, note + lines.join(""), { mode: 0o600 });
        this.lostLines = 0;
      } catch (error) {
        this.refusal = (error as Error).message;
        if (this.lostLines === 0) terminal.error(`the log can't be written: ${this.refusal}`);
        this.lostLines += (lines ?? this.pending.splice(0)).length;
        this.lastDay = ""; // the folder may be gone
      }
    }
    this.writing = undefined;
  }

  /** The file for the next lines, with room in it. */
  private async openToday(): Promise<string> {
    const day = localDay(new Date());
    if (day !== this.lastDay) {
      await mkdir(this.folder, { recursive: true });
      await this.removeOld();
      this.lastDay = day;
    }
    const file = this.path(day);
    if ((await sizeOf(file)) >= this.limits.sizeBytes) await rename(file, await this.nextNumbered(day));
    return file;
  }

  private path(day: string): string {
    return join(this.folder, `${this.name}.${day}.log`);
  }

  private async nextNumbered(day: string): Promise<string> {
    for (let number = 1; ; number++) {
      const file = this.path(`${day}.${number}`);
      if ((await sizeOf(file)) === 0) return file;
    }
  }

  private async removeOld(): Promise<void> {
    const oldest = localDay(new Date(Date.now() - this.limits.days * dayMs));
    for (const file of await readdir(this.folder)) {
      const [name, day = "", ...rest] = file.split(".");
      const isOurs = name === this.name && /^\d{8}$/.test(day) && rest.at(-1) === "log";
      // One that somebody holds open on Windows stays for the next day.
      if (isOurs && day < oldest) await rm(join(this.folder, file)).catch(() => {});
    }
  }
}

async function sizeOf(file: string): Promise<number> {
  return (await stat(file).catch(() => ({ size: 0 }))).size;
}
