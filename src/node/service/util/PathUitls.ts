import { access, mkdir, rename, stat } from "node:fs/promises";
import { basename, dirname, extname, join, parse, sep } from "node:path";
import { Logger } from "@/common/logsink";

const log = new Logger("PathUtils");

export const PathUitls = {
  inSameDirectory(a?: string, b?: string): boolean {
    return Boolean(a && b) && dirname(a as string) === dirname(b as string);
  },

  /** Upper and lower case differ. */
  isChildItem(parent: string, child: string): boolean {
    const [above, below] = [components(parent), components(child)];
    return above.length < below.length && above.every((name, index) => name === below[index]);
  },

  /** The root of the volume that holds the path: "C:\" or "/". */
  getDeviceRoot(path: string): string {
    const { root } = parse(path);
    log.info(`getDeviceRoot from ${path}, result is ${root}`);
    return root;
  },

  /** A free path for that name in the folder: "report.docx", "report(1).docx", … */
  async addIndexnumberForDuplicatedName(folder: string, name: string): Promise<string> {
    const wanted = join(folder, name);
    const extension = extname(wanted);
    const stem = basename(wanted).slice(0, -extension.length || undefined);
    let path = wanted;
    for (let n = 1; await exists(path); n++) path = join(folder, `${stem}(${n})${extension}`);
    return path;
  },

  /** A file that stands where a folder should be makes way under a free name. */
  async ensureIsDirectory(path: string): Promise<void> {
    if (!(await exists(path))) return log.warn("ensureIsDirectory is not exist", path);
    if ((await stat(path)).isDirectory()) return;
    log.info(`ensureIsDirectory, found a file ${path}`);
    await rename(path, await this.addIndexnumberForDuplicatedName(dirname(path), basename(path)));
    await mkdir(path, { recursive: true });
  },
};

function components(path: string): readonly string[] {
  return path.split(sep).filter((name) => name !== "");
}

function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
