import { createReadStream } from "node:fs";
import { mkdtemp, readdir, rm } from "node:fs/promises";
import { release, tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { createGzip } from "node:zlib";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { hideSecrets } from "@/common/logsink/hideSecrets";
import type { ReportFileUploader } from "@/node/service/reporter/ReportFileUploader";

type LogSources = {
  /** Where the shell writes: it has chosen one of them at its start. */
  readonly logFolders: readonly string[];
  /** Writes a copy of the account's store to that path, without what gives access to files. */
  readonly copyStore: (path: string) => Promise<void>;
};

type LogFile = { readonly path: string; readonly name: string; readonly day: string; readonly part: number };

const maxBeforeDayCount = 9;
const maxLoopCount = 15;

const systemNames: Readonly<Record<string, string>> = { darwin: "MacOS", win32: "Windows" };

/** Uploads the program's own log when the member, a developer or the server asks for it. */
export class LoggerUploaderServer implements ServiceOf<"LoggerUploaderServer"> {
  private readonly log = new Logger("LoggerUploaderServer");

  constructor(
    private readonly sources: LogSources,
    private readonly uploader: Pick<ReportFileUploader, "send">,
  ) {}

  /** Newest first: if it breaks off, those are there. */
  async upload(url = "", reportLogDay = maxBeforeDayCount, isNeedReportDb = false): Promise<void> {
    const dayCount = Math.min(Math.max(Number(reportLogDay) || maxBeforeDayCount, 1), maxBeforeDayCount);
    const files = await this.findNewest(dayCount);
    if (files.length === 0) throw new Error("there is no log to upload");
    this.log.info(`upload ${files.length} files of ${dayCount} days, with store: ${isNeedReportDb}`);
    for (const { path, name } of files) await this.send(name, cleanLines(path), url);
    if (isNeedReportDb) await this.uploadStore(url);
  }

  private async findNewest(dayCount: number): Promise<readonly LogFile[]> {
    const lists = await Promise.all(this.sources.logFolders.map(listLogs));
    const files = lists.flat().toSorted((one, other) => other.day.localeCompare(one.day) || other.part - one.part);
    const days = new Set([...new Set(files.map(({ day }) => day))].slice(0, dayCount));
    return files.filter(({ day }) => days.has(day)).slice(0, maxLoopCount);
  }

  private async uploadStore(url: string): Promise<void> {
    const folder = await mkdtemp(join(tmpdir(), "nimbra-report-"));
    try {
      const copy = join(folder, "store.sqlite");
      await this.sources.copyStore(copy);
      await this.send("store.sqlite", createReadStream(copy), url);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  private async send(name: string, content: AsyncIterable<string | Buffer>, url: string): Promise<void> {
    const deviceInfo = `${systemNames[process.platform] ?? process.platform} Version ${release()}`;
    const zipped = await pipeline(content, createGzip(), (parts: AsyncIterable<Buffer>) => buffer(parts));
    await this.uploader.send({ name, zipped, deviceInfo }, url || undefined);
  }
}

/** The day's running file has no number, those before it count up. */
async function listLogs(folder: string): Promise<readonly LogFile[]> {
  const names = await readdir(folder).catch(() => []);
  return names.flatMap((name) => {
    const [, day, part = Infinity] = /^vaultry\.(\d{8})(?:\.(\d+))?\.log$/.exec(name) ?? [];
    return day ? [{ path: join(folder, name), name, day, part: Number(part) }] : [];
  });
}

/** Lines were cleaned when they were written, but perhaps by an older version that knew fewer secrets. */
async function* cleanLines(path: string): AsyncGenerator<string> {
  let rest = "";
  for await (const part of createReadStream(path, "utf8") as AsyncIterable<string>) {
    const lines = (rest + part).split("\n");
    rest = lines.pop() ?? "";
    yield lines.map((line) => `${hideSecrets(line)}\n`).join("");
  }
  yield hideSecrets(rest);
}
