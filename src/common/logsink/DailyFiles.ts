import { appendFile, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { EOL } from "node:os";
import { join } from "node:path";

export type FileLimits = { readonly sizeBytes: number; readonly days: number };

const dayMs = 86_400_000;

/**
 * Appends lines to one file a day, `<name>.<yyyyMMdd>.log`. A full file is kept under a number and the day goes on in a new
 * one. Nobody waits for the disk; a disk that refuses costs lines, but never the log.
 */
export class DailyFiles {
  private pending: string[] = [];
  private writing?: Promise<void>;
  private lastDay = "";
  private lostLines = 0;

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

  private async writePending(): Promise<void> {
    while (this.pending.length > 0) {
      const lines = this.pending.splice(0);
      const note = this.lostLines > 0 ? `${EOL}(${this.lostLines} lines lost: the disk refused them)${EOL}` : "";
      try {
        await this.append(note + lines.join(""));
        this.lostLines = 0;
      } catch {
        this.lostLines += lines.length;
      }
    }
    this.writing = undefined;
  }

  private async append(text: string): Promise<void> {
    const day = dayOf(new Date());
    if (day !== this.lastDay) {
      await mkdir(this.folder, { recursive: true });
      await this.removeOld();
      this.lastDay = day;
    }
    const file = join(this.folder, `${this.name}.${day}.log`);
    if ((await sizeOf(file)) >= this.limits.sizeBytes) await rename(file, await this.nextNumbered(day));
    await appendFile(file, text, { mode: 0o600 });
  }

  private async nextNumbered(day: string): Promise<string> {
    for (let number = 1; ; number++) {
      const file = join(this.folder, `${this.name}.${day}.${number}.log`);
      if ((await sizeOf(file)) === 0) return file;
    }
  }

  private async removeOld(): Promise<void> {
    const oldest = dayOf(new Date(Date.now() - this.limits.days * dayMs));
    for (const file of await readdir(this.folder)) {
      const [name, day = "", ...rest] = file.split(".");
      const isOurs = name === this.name && /^\d{8}$/.test(day) && rest.at(-1) === "log";
      if (isOurs && day < oldest) await rm(join(this.folder, file));
    }
  }
}

/** Local time, as a member looks for it. */
const dayOf = (date: Date): string =>
  `${date.getFullYear()}${String(date.getMonth() + 1).padStart(2, "0")}${String(date.getDate()).padStart(2, "0")}`;

async function sizeOf(file: string): Promise<number> {
  return (await stat(file).catch(() => ({ size: 0 }))).size;
}
