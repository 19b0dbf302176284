import { execFile, spawn } from "node:child_process";
import { readFile, statfs } from "node:fs/promises";
import { dirname, extname, isAbsolute, join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { hideSecrets } from "@/common/logsink/hideSecrets";
import { findFileIcon } from "@/desktop/system/fileIcon";
import { dataFolders, mimeType, typesAbove } from "@/desktop/system/sharedData";
import { Notifications } from "@/desktop/system/notifications";
import { openUnseen } from "@/desktop/system/openUnseen";
import type { Notification, SystemShell } from "@/desktop/types";

const run = promisify(execFile);

/** The desktop's own programs, always started with a list of arguments: nothing here passes through a command line. */
export class LinuxShell implements SystemShell {
  private readonly notifications = new Notifications();
  /** Ends each wait for a browser. */
  private readonly awaited = new Set<() => void>();

  constructor(
    /** With their colon, as `URL.protocol` has them. Everything else is refused. */
    private readonly schemes: ReadonlySet<string>,
    private readonly locale: string,
    /** How long a program may take to fail; from then on it counts as running. */
    private readonly startLimitMs = 3_000,
    /** How long a browser may take until it asks for its first page. */
    private readonly browserLimitMs = 30_000,
  ) {}

  async openExternal(url: string): Promise<void> {
    const address = this.allowed(url);
    if (/^https?:/.test(address) && hideSecrets(address) !== address) await this.openUnseen(address, address);
    else await this.open(address);
  }

  async openUnseen(url: string, otherwise: string): Promise<void> {
    const end = await openUnseen(this.allowed(url), this.allowed(otherwise), (address) => this.open(address));
    this.awaited.add(end);
    setTimeout(() => {
      if (this.awaited.delete(end)) end();
    }, this.browserLimitMs).unref();
  }

  async openPath(path: string): Promise<void> {
    if (!isAbsolute(path)) throw new Error(`"${path}" is no full path`);
    await this.open(path);
  }

  /** Where no file manager answers, the folder is opened. */
  async showInFolder(path: string): Promise<void> {
    if (!isAbsolute(path)) throw new Error(`"${path}" is no full path`);
    const address = pathToFileURL(path).href.replaceAll("'", "%27"); // it stands in quotes below
    const manager = "org.freedesktop.FileManager1";
    const target = ["--session", "--dest", manager, "--object-path", `/${manager.replaceAll(".", "/")}`];
    try {
      await run("gdbus", ["call", "--timeout", "3", ...target, "--method", `${manager}.ShowItems`, `['${address}']`, "''"]);
    } catch {
      await this.openPath(dirname(path));
    }
  }

  async fileTypePrograms(extension: string): Promise<readonly string[]> {
    const type = await mimeType(`.${extension.replace(/^\./, "")}`);
    if (!type) return [];
    const names = (await typesAbove(type)).map(async (one) => {
      const { stdout } = await run("xdg-mime", ["query", "default", one]).catch(() => ({ stdout: "" }));
      return this.programName(stdout.trim());
    });
    return (await Promise.all(names)).flatMap((name) => name ?? []).slice(0, 1);
  }

  fileIcon(path: string): Promise<string | undefined> {
    return findFileIcon(path);
  }

  async freeDiskBytes(path: string): Promise<number> {
    const { bavail, bsize } = await statfs(path);
    return bavail * bsize;
  }

  notify(notification: Notification): Promise<boolean> {
    return this.notifications.notify(notification);
  }

  /** Nobody would hear a click on what is still shown, or answer a browser that is still starting. */
  close(): void {
    this.notifications.close();
    for (const end of this.awaited) end();
    this.awaited.clear();
  }

  private allowed(url: string): string {
    const { href, protocol } = new URL(url);
    if (!this.schemes.has(protocol)) throw new Error(`addresses of the kind "${protocol}" are not opened`);
    return href;
  }

  /** The program goes on for as long as the user wants, also after we have ended. */
  private open(target: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const child = spawn("xdg-open", [target], { detached: true, stdio: "ignore" });
      const running = setTimeout(resolve, this.startLimitMs);
      child.on("error", reject);
      child.on("exit", (code) => {
        clearTimeout(running);
        if (code === 0) resolve();
        else reject(new Error(`nothing opened ${target}: code ${code}`));
      });
      child.unref();
    });
  }

  private async programName(desktopFile: string): Promise<string | undefined> {
    if (extname(desktopFile) !== ".desktop") return undefined;
    for (const folder of dataFolders()) {
      const text = await readFile(join(folder, "applications", desktopFile), "utf8").catch(() => "");
      const [entry = ""] = text.split(/^\[(?!Desktop Entry\])/m); // the program itself, without its further actions
      const names = new Map([...entry.matchAll(/^(Name(?:\[.+\])?) *= *(.+)$/gm)].map(([, key, name]) => [key, name] as const));
      const [language = "", country] = this.locale.split("-");
      const name = names.get(`Name[${language}_${country}]`) ?? names.get(`Name[${language}]`) ?? names.get("Name");
      if (name) return name;
    }
    return undefined;
  }
}
