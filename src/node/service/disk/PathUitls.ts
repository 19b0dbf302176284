import { stat } from "node:fs/promises";
import { basename, dirname, extname, join, parse, sep } from "node:path";
import { Logger } from "@/common/logsink";
import type { FileUtils } from "@/node/service/disk/FileUtils";

const log = new Logger("PathUtils");

export class PathUitls {
  constructor(private readonly files: Pick<FileUtils, "exists" | "rename" | "mkdir">) {}

  static inSameDirectory(a?: string, b?: string): boolean {
    return Boolean(a && b) && dirname(a as string) === dirname(b as string);
  }

  /** Upper and lower case differ. */
  static isChildItem(parent: string, child: string): boolean {
    const [above, below] = [components(parent), components(child)];
    return above.length < below.length && above.every((name, index) => name === below[index]);
  }

  /** The root of the volume that holds the path: "C:\" or "/". */
  static getDeviceRoot(path: string): string {
    const { root } = parse(path);
    log.info(`getDeviceRoot from ${path}, result is ${root}`);
    return root;
  }

  /** A free path for that name in the folder: "report.docx", "report(1).docx", … */
  async addIndexnumberForDuplicatedName(folder: string, name: string): Promise<string> {
    const wanted = join(folder, name);
    const extension = extname(wanted);
    const stem = basename(wanted, extension);
    let path = wanted;
    for (let n = 1; await this.files.exists(path); n++) path = join(folder, `${stem}(${n})${extension}`);
    return path;
  }

  /** A file that stands where a folder should be makes way under a free name. */
  async ensureIsDirectory(path: string): Promise<void> {
    if (!(await this.files.exists(path))) return log.warn("ensureIsDirectory is not exist", path);
    if ((await stat(path)).isDirectory()) return;
    log.info(`ensureIsDirectory, found a file ${path}`);
    await this.files.rename(path, await this.addIndexnumberForDuplicatedName(dirname(path), basename(path)));
    await this.files.mkdir(path);
  }
}

function components(path: string): readonly string[] {
  return path.split(sep).filter((name) => name !== "");
}
