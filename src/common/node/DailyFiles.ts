import { appendFileSync, mkdirSync } from "node:fs";
import { appendFile, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { EOL } from "node:os";
import { join } from "node:path";
import { localDay } from "@/common/localTime";
import { ConsoleLogger } from "@/common/logsink/ConsoleLogger";

type FileLimits = {
  /** From that size on, a file is full. */
  readonly sizeBytes: number;
  /** Of one day, so many full files are kept. */
  readonly fullFiles: number;
  readonly days: number;
};

const dayMs = 86_400_000;
const terminal = new ConsoleLogger("common/logsink");

/**
 * Appends lines to one file a day, `<name>.<yyyyMMdd>.log`. A full file is kept under a number and the day goes on in a new
 * one. Nobody waits for the disk; a disk that refuses costs lines, but never the log. Whatever is written, no file grows to
 * twice its size, and of too many the oldest go.
 */
export class DailyFiles {
  private pending: string[] = [];
  private pendingBytes = 0;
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
    const sizeBytes = Buffer.byteLength(line);
    if (this.pendingBytes + sizeBytes > this.limits.sizeBytes) return this.lose(1, "too much at once");
    this.pendingBytes += sizeBytes;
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
      appendFileSync(this.path(localDay(new Date())), this.takePending().join(""), { mode: 0o600 });
    } catch {}
  }

  private async writePending(): Promise<void> {
    while (this.pending.length > 0) {
      let lines: string[] | undefined;
      try {
        const file = await this.openToday();
        const lostLines = this.lostLines;
        const note = lostLines > 0 ? `${EOL}(${lostLines} lines lost: ${this.refusal})${EOL}` : "";
        lines = this.takePending(); // not before: what is taken out, `writeNow` can't reach
        await appendFile(file, note + lines.join(""), { mode: 0o600 });
        this.lostLines -= lostLines;
      } catch (error) {
        const { message } = error as Error;
        if (this.lostLines === 0) terminal.error(`the log can't be written: ${message}`);
        this.lose((lines ?? this.takePending()).length, message);
        this.lastDay = ""; // the folder may be gone
      }
    }
    this.writing = undefined;
  }

  private takePending(): string[] {
    this.pendingBytes = 0;
    return this.pending.splice(0);
  }

  private lose(lines: number, refusal: string): void {
    this.refusal = refusal;
    this.lostLines += lines;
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
    const head = `${this.name}.${day}.`;
    const numbers = (await readdir(this.folder))
      .filter((file) => file.startsWith(head))
      .map((file) => Number(file.slice(head.length, -".log".length)))
      .filter((number) => number > 0)
      .toSorted((one, other) => other - one);
    for (const number of numbers.slice(this.limits.fullFiles - 1)) await this.remove(`${head}${number}.log`);
    return this.path(`${day}.${(numbers[0] ?? 0) + 1}`);
  }

  private async removeOld(): Promise<void> {
    const oldest = localDay(new Date(Date.now() - this.limits.days * dayMs));
    for (const file of await readdir(this.folder)) {
      const [name, day = "", ...rest] = file.split(".");
      const isOurs = name === this.name && /^\d{8}$/.test(day) && rest.at(-1) === "log";
      if (isOurs && day < oldest) await this.remove(file);
    }
  }

  /** One that somebody holds open on Windows stays for the next time. */
  private async remove(file: string): Promise<void> {
    await rm(join(this.folder, file)).catch(() => {});
  }
}

async function sizeOf(file: string): Promise<number> {
  return (await stat(file).catch(() => ({ size: 0 }))).size;
}
