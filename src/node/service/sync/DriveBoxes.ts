import { basename, dirname, join, relative, sep } from "node:path";
import type { MessageBox } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";
import { together } from "@/node/lib/together";
import type { PrivateFolder } from "@/node/service/copies/PrivateFolder";
import { ExtendedAttributeHelper } from "@/node/service/disk/ExtendedAttributeHelper";
import { FsWatchEventLevel } from "@/node/service/sync/fsEvents";

/** While a disk stays full the sync drive finds that out every minute. */
const fullAgainMs = 300_000;

const inItsFolder = (path: string): string => join(basename(dirname(path)), basename(path));

/** A box has to fit on the screen. */
const mostNamed = 5;
const inLines = (names: readonly string[]): string =>
  [...names.slice(0, mostNamed), ...(names.length > mostNamed ? ["…"] : [])].join("\n");

/** Where the answer counts for all of them: of those that are too many to be named a line tells how many are in a folder. */
function inFolders(paths: readonly string[]): string {
  if (paths.length <= mostNamed) return inLines(paths.map(inItsFolder));
  const lines = new Map<string, { readonly first: string; readonly count: number }>();
  let depth = paths.reduce((most, path) => Math.max(most, path.split(sep).length), 0);
  do {
    depth--;
    lines.clear();
    for (const path of paths) {
      const folder = dirname(path).split(sep).slice(0, depth).join(sep);
      const { first, count } = lines.get(folder) ?? { first: path, count: 0 };
      lines.set(folder, { first, count: count + 1 });
    }
  } while (lines.size > mostNamed);
  return Array.from(lines, ([folder, { first, count }]) =>
    count === 1 ? inItsFolder(first) : `${join(basename(folder), relative(folder, first))} … (${count})`,
  ).join("\n");
}

const onlyInClient = "该操作须在客户端进行";

const boxes = {
  readOnlySpace: { type: "warning", buttons: ["确认"], message: "操作失败", detail: "当前空间为仅查看权限，无法进行该操作" },
  notAllowed: { type: "warning", buttons: ["确认"], message: "操作失败", detail: "当前权限无法进行该操作" },
  notTaken: {
    type: "warning",
    buttons: ["确认", "查看文件位置"],
    message: "当前权限无法进行该操作",
    detail: "以下内容仅保存在本机：{x}",
  },
  notMade: { type: "warning", buttons: ["确认", "查看文件位置"], message: "上传失败", detail: "以下内容仅保存在本机：{x}" },
  putBack: { type: "warning", buttons: ["确认"], message: "操作失败", detail: "已恢复原来的名称和位置：{x}" },
  spaceRenamed: { type: "question", buttons: ["取消", "前往客户端重命名"], message: "重命名失败", detail: onlyInClient },
  folderMoved: { type: "question", buttons: ["取消", "前往客户端操作"], message: "操作失败", detail: onlyInClient },
  companyRenamed: { type: "question", buttons: ["确认"], message: "重命名失败", detail: "不允许修改企业根文件夹的名称" },
  driveChanged: { type: "question", buttons: ["确认"], message: "操作失败", detail: onlyInClient },
  keptAside: {
    type: "warning",
    buttons: ["确认", "查看文件位置"],
    message: "当前权限无法修改该文件",
    detail: "你修改的版本仅保存在本机：{x}",
  },
  keptPrivate: {
    type: "warning",
    buttons: ["确认", "查看文件位置"],
    message: "部分文件仅保存在本机",
    detail: "为避免无权限的成员看到，以下内容未上传：{x}",
  },
  perhapsRestricted: {
    type: "question",
    buttons: ["上传", "仅保存在本机"],
    defaultId: 1,
    message: "部分文件可能包含受限内容",
    detail: "上传后，所有能查看该文件夹的成员都能看到：{x}",
  },
  nameless: {
    type: "warning",
    buttons: ["确认"],
    message: "上传失败",
    detail: "部分文件的名称不受支持，重命名后才能上传：{x}",
  },
  folderKept: {
    type: "warning",
    buttons: ["确认"],
    message: "文件夹替换未完成",
    detail: "新上传的内容保留在文件夹：{x}",
  },
  namesChanged: {
    type: "warning",
    buttons: ["确认"],
    message: "无法同步到该磁盘",
    detail: "该磁盘会更改文件名称，请将文件存储位置移到其他磁盘：{x}",
  },
  stray: {
    type: "warning",
    buttons: ["确认"],
    message: "部分内容未上传",
    detail: "只有空间文件夹中的内容会上传。请将以下内容移到相应的空间文件夹：{x}",
  },
  formerName: {
    type: "warning",
    buttons: ["确认"],
    message: "部分内容未上传",
    detail: "该空间已更名。请将“{x}”中的内容移到文件夹“{y}”",
  },
  spaceLost: {
    type: "warning",
    buttons: ["确认"],
    message: "该空间已解散或你已退出该空间",
    detail: "部分文件尚未上传，仍保留在本机文件夹：{x}",
  },
  olderCopy: {
    type: "warning",
    buttons: ["确认"],
    message: "同步文件夹已恢复为较早的版本",
    detail: "与服务器不一致的文件未上传，已移至本机文件夹：{x}",
  },
} satisfies Record<string, MessageBox>;

type DriveBox = keyof typeof boxes;

/** Tells the member why a change in the drive folder was not taken over. Nobody waits for the answer, and of a kind one is open at a time. */
export class DriveBoxes {
  private readonly log = new Logger("DriveIndexer");
  private readonly open = new Set<DriveBox>();
  /** The member has heard of them. */
  private readonly nameless = new Set<string>();
  /** So they have of these folders, which are tried again and again. */
  private readonly notMade = new Set<string>();
  private readonly closed = new Set<string>();
  /** The last drive folder whose disk changes names: the member has heard of it. */
  private unfitRoot = "";
  /** What a start finds shows no message: the member may have done it long ago. */
  isSilent = false;
  /** New entries that it has found where the member may put none. */
  private readonly refusedInSilence = new Set<string>();
  /** The last of the messages that come one after the other, also at a start. */
  private lastInRow: Promise<unknown> = Promise.resolve();

  /** When it was found full last, by `performance.now()`. */
  private fullAt = -Infinity;

  constructor(
    private readonly invokeShell: InvokeShell,
    private readonly privateFolder: Pick<PrivateFolder, "describe" | "holds">,
  ) {}

  /** The program may have been killed just after the member had saved something: of what it could not say then they hear now, all at once. */
  async endSilence(): Promise<void> {
    this.isSilent = false;
    const found = [...this.refusedInSilence];
    this.refusedInSilence.clear();
    const untold: string[] = [];
    for (const path of found) if (await ExtendedAttributeHelper.isUntoldReadOnlyFile(path)) untold.push(path);
    for (const path of untold) this.showNotTaken(path);
  }

  /** `x` is what the message names. */
  show(name: DriveBox, x = ""): void {
    if (this.isSilent || this.open.has(name)) return;
    this.open.add(name);
    void this.ask(name, x).finally(() => this.open.delete(name));
  }

  /**
   * `folder` holds files that never went up. Each such folder is told of, one after the other, and also at a start: what happened to a
   * space while the program was closed is noticed only then.
   */
  showForLostSpace(folder: string): void {
    this.askInRow("spaceLost", folder);
  }

  /** The disk of the drive folder, which is tried again and again, changes names. */
  showForChangedNames(driveRoot: string): void {
    if (this.unfitRoot !== driveRoot) this.askInRow("namesChanged", driveRoot);
    this.unfitRoot = driveRoot;
  }

  /** It was to replace another one, which could not be done. */
  showForKeptFolder(name: string): void {
    this.askInRow("folderKept", name);
  }

  /** `folder` holds what was different in an older copy of the drive folder. */
  showForOlderCopy(folder: string): void {
    this.askInRow("olderCopy", folder);
  }

  /** They lie beside the spaces' folders. */
  showForStrays(names: readonly string[]): void {
    this.askInRow("stray", inLines(names));
  }

  /** It lies where the folder of a space was which is called `spaceName` by now. */
  showForFormerName(name: string, spaceName: string): void {
    this.askInRow("formerName", name, spaceName);
  }

  private askInRow(name: DriveBox, x: string, y?: string): void {
    this.lastInRow = this.lastInRow.then(() => this.ask(name, x, y));
  }

  /**
   * A member has changed a file that they may only read. Those that come while a box is open share the next one; also at a start, or their
   * work would be lost from sight.
   */
  showKeptAside(path: string): void {
    void this.askKeptAside(path);
  }

  /** New, in a folder that takes nothing from the member. */
  showNotTaken(path: string): void {
    if (this.isSilent) this.refusedInSilence.add(path);
    else void this.askNotTaken(path);
  }

  /** A new folder that the server refuses, though the member may put it there. Each is told of once. */
  showNotMade(path: string): void {
    if (this.isSilent || this.notMade.has(path)) return;
    this.notMade.add(path);
    void this.askNotMade(path);
  }

  /** The server has refused its new name or place. */
  showPutBack(path: string): void {
    this.show("putBack", inItsFolder(path));
  }

  /** The same of what must not go up: not all who would see it in the space may read it. */
  showKeptPrivate(path: string): void {
    void this.askKeptPrivate(path);
  }

  /** Whether new entries that may hold something restricted are to go up all the same. Undefined when nobody has answered. Also at a start. */
  async askWhetherOpen(paths: readonly string[]): Promise<boolean | undefined> {
    const answer = await this.ask("perhapsRestricted", inFolders(paths));
    return answer === undefined ? undefined : answer === 0;
  }

  private readonly askKeptAside = together<string>((paths) => this.askOnce("keptAside", paths));
  private readonly askNotTaken = together<string>((paths) => this.askOnce("notTaken", paths));
  private readonly askNotMade = together<string>((paths) => this.askWhere("notMade", paths));
  private readonly askNameless = together<string>((paths) => this.askWhere("nameless", paths));
  private readonly askKeptPrivate = together<string>((paths) => this.askWhere("keptPrivate", paths));

  /** Later starts, which find the files again, are silent about them once the member has seen the message. */
  private async askOnce(name: DriveBox, paths: readonly string[]): Promise<void> {
    if (await this.askWhere(name, paths)) for (const path of paths) await ExtendedAttributeHelper.setReadOnlyFile(path);
  }

  /** Answers whether the member has seen it. Never fails. */
  private async askWhere(name: DriveBox, paths: readonly string[]): Promise<boolean> {
    const { privateFolder } = this;
    const shown = paths.map((path) => (privateFolder.holds(path) ? privateFolder.describe(path) : inItsFolder(path)));
    const answer = await this.ask(name, inLines(shown));
    if (answer === 1)
      await this.invokeShell("mainService.showInFolder", [paths[0]!]).catch((error: unknown) =>
        this.log.warn("a member's version is not shown", paths[0], error),
      );
    return answer !== undefined;
  }

  /** The windows say it as they do when a transfer finds no room. */
  showForFullDisk(): void {
    const lastAt = this.fullAt;
    this.fullAt = performance.now();
    if (this.fullAt - lastAt > fullAgainMs) void this.invokeShell("mainService.broadcast", ["insufficientDiskSpace"]);
  }

  /** Files that can't go up as they are called. Each is told of once. */
  showForNames(paths: readonly string[]): void {
    if (this.isSilent) return;
    const fresh = paths.filter((path) => !this.nameless.has(path));
    if (fresh.length === 0) return;
    this.log.warn("names that can't go up:", fresh[0], fresh.length);
    for (const path of fresh) {
      this.nameless.add(path);
      void this.askNameless(path);
    }
  }

  /** New folders that could not be read. On some disks that happens to any for a moment: only what is found so again is told of. */
  showForClosed(paths: readonly string[]): void {
    for (const path of paths) {
      if (this.closed.has(path)) this.showNotMade(path);
      this.closed.add(path);
    }
  }

  /** A folder that the program owns was renamed or moved. */
  showFor(level: FsWatchEventLevel, isRename: boolean): void {
    if (level === FsWatchEventLevel.Room) this.show(isRename ? "spaceRenamed" : "folderMoved");
    if (level === FsWatchEventLevel.Corp) this.show(isRename ? "companyRenamed" : "folderMoved");
    if (level === FsWatchEventLevel.DriveRoot) this.show("driveChanged");
  }

  private ask(name: DriveBox, x: string, y?: string): Promise<unknown> {
    const box = { defaultId: 0, ...boxes[name], values: { x, ...(y && { y }) } };
    return this.invokeShell("mainService.showMessageBox", [null, box], true).catch((error: unknown) =>
      this.log.warn("a message is not shown", name, error),
    );
  }
}
