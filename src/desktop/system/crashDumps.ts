import { type FSWatcher, watch } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import type { Undo } from "@/common/cleanup";
import { OSUtils } from "@/common/OSUtils";
import type { App, CrashReporter, Session } from "@/desktop/types";

type Options = Parameters<CrashReporter["start"]>[0];

const mostKept = 20;

/**
 * Chromium leaves a memory image of each of its processes that has crashed. Here the images lose the texts that must not leave,
 * are sent, and are kept where the local service looks for them. The shell itself leaves none: Node can't write one.
 */
export class CrashDumps implements CrashReporter {
  private watcher?: FSWatcher;
  private collecting = Promise.resolve();

  constructor(
    private readonly app: Pick<App, "name" | "path">,
    /** What Chromium was told. */
    private readonly dumpsFolder: string,
    private readonly request: Session["request"],
    private readonly reportFault: (error: unknown) => void,
  ) {}

  /** Finished images go below the temporary folder of this moment. Those of the last run are taken up too. */
  start(options: Options): void {
    const target = join(this.app.path("temp"), `${this.app.name} Crashes`, OSUtils.isMacOs() ? "completed" : "reports");
    const collect = (): void => {
      this.collecting = this.collecting.then(() => this.collect(target, options)).catch(this.reportFault);
    };
    const begin = async (): Promise<void> => {
      await mkdir(this.pending, { recursive: true, mode: 0o700 });
      this.watcher ??= watch(this.pending, { persistent: false }, collect).on("error", this.reportFault);
      collect();
    };
    begin().catch(this.reportFault);
  }

  stop: Undo = () => this.watcher?.close();

  private get pending(): string {
    return join(this.dumpsFolder, "pending");
  }

  private async collect(target: string, options: Options): Promise<void> {
    const names = (await readdir(this.pending)).filter((name) => name.endsWith(".dmp"));
    for (const name of names) {
      const source = join(this.pending, name);
      const image = await readFile(source);
      for (const text of options.secrets()) blank(image, text);
      await mkdir(target, { recursive: true, mode: 0o700 });
      await writeFile(join(target, `${Date.now()}-${name}`), image, { mode: 0o600 });
      await rm(source);
      await rm(source.replace(/dmp$/, "meta"), { force: true });
      if (options.upload) void this.submit(image, name, options).catch(this.reportFault);
    }
    const kept = (await readdir(target).catch(() => [])).filter((name) => name.endsWith(".dmp")).toSorted();
    for (const old of kept.slice(0, -mostKept)) await rm(join(target, old));
  }

  private async submit(image: Buffer, name: string, { product, company, submitUrl, extra }: Options): Promise<void> {
    const form = new FormData();
    for (const [field, value] of Object.entries({ product, company, ...extra, processType: "render" })) form.set(field, value);
    form.set("upload_file_minidump", new Blob([new Uint8Array(image)]), name);
    const encoded = new Response(form);
    const body = new Uint8Array(await encoded.arrayBuffer());
    const headers = {
      "content-type": encoded.headers.get("content-type") ?? "",
      "content-length": String(body.length),
      cookie: "", // the session's are none of that service's business
    };
    const { statusCode, body: answer } = await this.request({ url: submitUrl, method: "POST", headers, body });
    await buffer(answer);
    if (statusCode !== 200) throw new Error(`the crash-report service answers ${statusCode}`);
  }
}

/** Browsers hold texts with one or two bytes a character, and cookies as they were encoded. */
function blank(image: Buffer, text: string): void {
  for (const form of new Set([text, encodeURIComponent(text)]))
    for (const encoding of ["utf8", "utf16le"] as const) {
      const bytes = Buffer.from(form, encoding);
      for (let at = image.indexOf(bytes); at >= 0 && bytes.length > 0; at = image.indexOf(bytes, at + bytes.length))
        image.fill("*", at, at + bytes.length);
    }
}
