import { execFile, spawnSync } from "node:child_process";
import { isAbsolute } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { promisify } from "node:util";
import type { XSelection } from "@/desktop/system/xSelection";
import type { Clipboard, ClipboardContent, ClipboardReader } from "@/desktop/types";

const run = promisify(execFile);
const fetchLimits = { timeout: 1_000, maxBuffer: 256 << 20 } as const;

/** Asked for like content, but only ways to speak of it. */
const protocolNames = new Set(["TARGETS", "TIMESTAMP", "MULTIPLE", "SAVE_TARGETS", "DELETE"]);

/** The same content under each name by which programs ask for it. */
type Offers = ReadonlyMap<string, Buffer>;

const plainText = ["UTF8_STRING", "text/plain;charset=utf-8", "text/plain", "STRING"];
/** Entries of a file list that are no paths, such as the mark that a cut leaves. */
const listMarks = "application/x-file-list-marks";

/** Under which contents of each kind are read. */
const readNames = [...plainText, "text/html", "text/rtf", "text/x-moz-url", "image/png", "text/uri-list", listMarks];

function offersOf({ text, html, rtf, bookmark, image, files = [], formats = {} }: ClipboardContent): Offers {
  const offers = new Map<string, Buffer>(Object.entries(formats).map(([name, data]) => [name, Buffer.from(data)]));
  if (text !== undefined) for (const name of plainText) offers.set(name, Buffer.from(text));
  if (html !== undefined) offers.set("text/html", Buffer.from(html));
  if (rtf !== undefined) offers.set("text/rtf", Buffer.from(rtf));
  if (bookmark) offers.set("text/x-moz-url", Buffer.from(`${bookmark.url}\n${bookmark.title}`, "utf16le"));
  if (image) offers.set("image/png", Buffer.from(image));
  const paths = files.filter((file) => isAbsolute(file));
  const marks = files.filter((file) => !isAbsolute(file));
  if (paths.length > 0) {
    const addresses = paths.map((path) => pathToFileURL(path).href);
    offers.set("text/uri-list", Buffer.from(addresses.map((address) => `${address}\r\n`).join("")));
    offers.set("x-special/gnome-copied-files", Buffer.from(["copy", ...addresses].join("\n"))); // what file managers paste
  }
  if (marks.length > 0) offers.set(listMarks, Buffer.from(JSON.stringify(marks)));
  return offers;
}

/** None when another program has written the address wrongly. */
function pathAt(address: string): readonly string[] {
  try {
    return [fileURLToPath(address)];
  } catch {
    return [];
  }
}

/** Nothing when there is no such content; fails when nobody can say so, as the program that has put it on hangs. */
function noneUnlessFailed({ stderr, ...failure }: { readonly stderr?: Buffer | null; readonly message?: string }): undefined {
  const said = (stderr ?? "").toString().trim();
  if (/not available|no owner/.test(said)) return undefined;
  throw new Error(`the clipboard can't be read: ${said || failure.message || "no answer in time"}`);
}

/** A clipboard that only this process knows: all there is without a display. */
export class HeldClipboard implements Clipboard {
  constructor(private offers: Offers = new Map()) {}

  readText(): string {
    return this.read(...plainText)?.toString() ?? "";
  }

  readHtml(): string {
    const html = this.read("text/html");
    const isWide = html?.[0] === 0xff && html[1] === 0xfe; // some browsers write it so
    return (isWide ? html?.subarray(2).toString("utf16le") : html?.toString()) ?? "";
  }

  readRtf(): string {
    return this.read("text/rtf")?.toString() ?? "";
  }

  readBookmark(): { readonly title: string; readonly url: string } {
    const [url = "", title = ""] = this.read("text/x-moz-url")?.toString("utf16le").split("\n") ?? [];
    return { title, url };
  }

  readImage(): string {
    const png = this.read("image/png");
    return png ? `data:image/png;base64,${png.toString("base64")}` : "";
  }

  readFiles(): readonly string[] {
    const addresses = this.read("text/uri-list")?.toString().split(/\r?\n/) ?? [];
    const paths = addresses.filter((address) => address.startsWith("file:///")).flatMap(pathAt);
    const marks = this.read(listMarks);
    return marks ? [...paths, ...(JSON.parse(marks.toString()) as string[])] : paths;
  }

  has(format: string): boolean {
    return this.read(format) !== undefined;
  }

  readFormat(format: string): Uint8Array {
    return this.read(format) ?? Buffer.alloc(0);
  }

  async snapshot(formats: readonly string[] = []): Promise<ClipboardReader> {
    return new HeldClipboard(await this.readAll(new Set([...readNames, ...formats])));
  }

  async write(content: ClipboardContent): Promise<void> {
    this.offers = offersOf(content);
    await this.offer(this.offers);
  }

  async lend(content: ClipboardContent): Promise<() => Promise<void>> {
    const before = await this.readAll().catch((): Offers => new Map()); // what can't be read can't be brought back
    await this.write(content);
    const lent = this.offers;
    return async () => {
      if (this.offers !== lent || !this.isOurs) return;
      this.offers = before;
      await this.offer(before);
    };
  }

  /** No other program has put something on since. */
  protected get isOurs(): boolean {
    return true;
  }

  /** Without names whatever there is. */
  protected async readAll(_names?: ReadonlySet<string>): Promise<Offers> {
    return this.offers;
  }

  /** The content under the first of these names that is there. */
  protected read(...names: readonly string[]): Buffer | undefined {
    const name = names.find((one) => this.offers.has(one));
    return name === undefined ? undefined : this.offers.get(name);
  }

  protected async offer(_offers: Offers): Promise<void> {}
}

/**
 * The clipboard of the display. What we put on stays with us and other programs fetch it, so a read needs no other program
 * until one of them has put something on.
 */
export class DisplayClipboard extends HeldClipboard {
  constructor(
    private readonly selection: XSelection,
    private readonly display: string,
  ) {
    super();
  }

  protected override offer(offers: Offers): Promise<void> {
    return this.selection.own(offers);
  }

  protected override get isOurs(): boolean {
    return this.selection.isOwned;
  }

  protected override async readAll(names?: ReadonlySet<string>): Promise<Offers> {
    if (this.selection.isOwned) return super.readAll();
    const there = String((await this.fetchLater("TARGETS")) ?? "").split("\n");
    const wanted = there.filter((name) => name !== "" && !protocolNames.has(name) && (names?.has(name) ?? true));
    const found = await Promise.all(wanted.map(async (name) => [name, await this.fetchLater(name)] as const));
    return new Map(found.flatMap(([name, data]) => (data && data.length > 0 ? [[name, data] as const] : [])));
  }

  protected override read(...names: readonly string[]): Buffer | undefined {
    if (this.selection.isOwned) return super.read(...names);
    const there = this.fetch("TARGETS")?.toString().split("\n") ?? []; // some programs give their text under any name
    const name = names.find((one) => there.includes(one));
    return name === undefined ? undefined : this.fetch(name);
  }

  private async fetchLater(name: string): Promise<Buffer | undefined> {
    const options = { ...fetchLimits, timeout: 10_000, encoding: "buffer" } as const; // nobody is held up
    return (await run("xclip", this.fetchArguments(name), options).catch(noneUnlessFailed))?.stdout;
  }

  private fetchArguments(name: string): string[] {
    return ["-selection", "clipboard", "-display", this.display, "-o", "-t", name];
  }

  /** Callers need the answer at once, and a program that hangs must not hold up the shell. */
  private fetch(name: string): Buffer | undefined {
    const answer = spawnSync("xclip", this.fetchArguments(name), { ...fetchLimits, stdio: ["ignore", "pipe", "pipe"] });
    return answer.status === 0 ? answer.stdout : noneUnlessFailed({ stderr: answer.stderr, message: answer.error?.message });
  }
}
