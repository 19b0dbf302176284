import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Logger } from "@/common/logsink";

type Headers = Readonly<Record<string, string | readonly string[]>>;
/** The body is unpacked. */
export type KeptAnswer = { readonly headers: Headers; readonly body: Buffer };

/** Documents that open now come first. */
const quietMs = 1_000;
const dayMs = 86_400_000;
const oldestMs = 30 * dayMs;
const lastCleanFile = ".lastLettrioCacheCleanTime";

/** What a release of a server changes in the name of a file. */
const withoutHash = (name: string): string => name.replace(/\.[\da-f]{8,}(?=\.)/i, "");

/** Answers of the documents service on the disk. Losing one costs a request. */
export class OfflineFiles {
  private readonly log = new Logger("OfflineFiles");
  /** By their path. */
  private waiting = new Map<string, KeptAnswer>();
  private saving?: NodeJS.Timeout;
  /** One change of the folder after the other. */
  private turn: Promise<unknown> = Promise.resolve();

  constructor(private readonly folder: string) {}

  /** Nothing when it isn't there as a whole. */
  async read(path: string): Promise<KeptAnswer | undefined> {
    try {
      const file = await readFile(join(this.folder, path));
      const start = 4 + file.readUInt32BE(0);
      const headers = JSON.parse(file.toString("utf8", 4, start)) as Headers;
      const body = file.subarray(start);
      if (Number(headers["content-length"]) === body.length) return { headers, body };
      this.log.warn(
        `content-length verify error, header: ${String(headers["content-length"])}, current: ${body.length} for ${path}`,
      );
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") this.log.warn(`handleDiskCache catch error: ${path}`, error);
    }
    return undefined;
  }

  /** Gives the place to keep an answer in, once it is there. By then the cache may have been emptied, and the answer is an old one. */
  expect(path: string): (answer: KeptAnswer) => void {
    const { waiting } = this;
    return (answer) => {
      waiting.set(path, answer);
      clearTimeout(this.saving);
      this.saving = setTimeout(() => void this.change(() => this.saveAll()), quietMs);
      this.saving.unref();
    };
  }

  /** With all below it; the whole cache without a path. */
  remove(path = ""): Promise<void> {
    if (path === "") this.waiting = new Map();
    return this.change(() => rm(join(this.folder, path), { recursive: true, force: true }));
  }

  /** Takes away what is old or has a newer release, once a day. */
  clean(): Promise<void> {
    return this.change(async () => {
      const marker = join(this.folder, lastCleanFile);
      const startedAt = Date.now();
      const cleanedAt = Number(await readFile(marker, "utf8").catch(() => 0));
      if (startedAt - cleanedAt < dayMs) return;
      await this.cleanFolder(this.folder);
      await mkdir(this.folder, { recursive: true });
      await writeFile(marker, String(startedAt));
    });
  }

  private change(act: () => Promise<void>): Promise<void> {
    const done = this.turn.then(act).catch((error: unknown) => this.log.error("the cache of documents is not changed:", error));
    this.turn = done;
    return done;
  }

  /** The newest first: they belong to the document on view. */
  private async saveAll(): Promise<void> {
    const { waiting } = this;
    for (const [path, answer] of [...waiting].reverse()) {
      waiting.delete(path);
      await this.save(join(this.folder, path), answer).catch((error: unknown) =>
        this.log.warn(`save2offlineFile got error, filepath: ${path}, error:`, error),
      );
    }
  }

  private async save(path: string, { headers, body }: KeptAnswer): Promise<void> {
    const head = Buffer.from(JSON.stringify({ ...headers, "content-length": String(body.length) }));
    const length = Buffer.alloc(4);
    length.writeUInt32BE(head.length);
    await mkdir(dirname(path), { recursive: true });
    const draft = join(dirname(path), `.${basename(path)}`); // whoever reads meanwhile finds the one before
    await writeFile(draft, Buffer.concat([length, head, body]));
    await rename(draft, path);
  }

  private async cleanFolder(folder: string): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const newest = new Map<string, { readonly path: string; readonly changedAt: number }>();
    for (const entry of entries) {
      if (entry.name.startsWith(".")) continue;
      const path = join(folder, entry.name);
      const one = { path, changedAt: (await stat(path)).mtimeMs };
      const isOld = entry.isFile() && Date.now() - one.changedAt > oldestMs;
      const name = withoutHash(entry.name);
      const other = newest.get(name);
      const isReplaced = other !== undefined && other.changedAt >= one.changedAt;
      if (isOld || isReplaced) await rm(path, { recursive: true });
      else {
        if (other) await rm(other.path, { recursive: true });
        newest.set(name, one);
      }
    }
    const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
    for (const inner of folders) await this.cleanFolder(inner); // one that has gone just now is empty
  }
}
