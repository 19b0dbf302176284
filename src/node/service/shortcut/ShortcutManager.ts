import { execFile } from "node:child_process";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { machineFacts } from "@/common/machineFacts";
import { OSUtils } from "@/common/OSUtils";
import type { Preference } from "@/common/node/Preference";
import type { InvokeShell } from "@/node/lib/invoke";

/** A face of the program, as its shortcut shows it. */
type Face = {
  readonly key: "Nimbra" | "Lettrio";
  /** By which Windows' own services know it. */
  readonly number: number;
  readonly command: string;
  /** Beside the executable, which else gives its own. */
  readonly icon?: string;
  readonly reportItem: string;
  readonly names: { readonly "zh-CN": string; readonly "zh-TW": string; readonly en: string };
};

const nimbra: Face = {
  key: "Nimbra",
  number: 0,
  command: "nimbralocal://public.action/openhomepage?from=shortcut",
  reportItem: "desktop_drive",
  names: { "zh-CN": "Nimbra云盘", "zh-TW": "Nimbra雲端硬碟", en: "Nimbra Drive" },
};
const lettrio: Face = {
  key: "Lettrio",
  number: 1,
  command: "lettrio://public.action/openmain?from=shortcut",
  icon: "lettrio.ico",
  reportItem: "desktop_doc",
  names: { "zh-CN": "Lettrio文档", "zh-TW": "Lettrio文件", en: "Lettrio Docs" },
};

type Needs = {
  readonly executable: string;
  readonly preference: Preference;
  readonly invokeShell: InvokeShell;
  readonly report: (record: { readonly itemname: string }, options: { readonly biz: string }) => unknown;
  readonly isWindows?: () => boolean;
  readonly runTool?: (tool: string, args: readonly string[]) => Promise<unknown>;
};

const isWindowsWithShortcuts = (): boolean => machineFacts().platform === "win32" && !OSUtils.isWindowsXP();

/** Offers each face's desktop shortcut once, after its window has been seen, and makes it. */
export class ShortcutManager implements ServiceOf<"ShortcutManager"> {
  private readonly log = new Logger("ShortcutManager");

  constructor(private readonly needs: Needs) {}

  shouldNimbraShowDialog = (): Promise<boolean> => this.shouldShowDialog(nimbra);
  shouldLettrioShowDialog = (): Promise<boolean> => this.shouldShowDialog(lettrio);
  setNimbraDialogShown = (): Promise<void> => this.needs.preference.set("NimbraDialogShown", 1);
  setLettrioDialogShown = (): Promise<void> => this.needs.preference.set("LettrioDialogShown", 1);
  setLettrioWindowShown = (): Promise<void> => this.needs.preference.set("LettrioWindowShown", 1);
  createNimbraShortcut = (): Promise<void> => this.createShortcut(nimbra);
  createLettrioShortcut = (): Promise<void> => this.createShortcut(lettrio);

  private isWindows(): boolean {
    return (this.needs.isWindows ?? isWindowsWithShortcuts)();
  }

  private async shouldShowDialog({ key }: Face): Promise<boolean> {
    const { preference, invokeShell } = this.needs;
    if (!this.isWindows() || (await invokeShell("mainService.checkIsStandalongLogin", [], true))) return false;
    const [wasWindowShown, wasDialogShown] = await Promise.all([
      preference.get(`${key}WindowShown`),
      preference.get(`${key}DialogShown`),
    ]);
    const result = wasWindowShown === 1 && !wasDialogShown;
    this.log.info(`should${key}ShowDialog`, result);
    return result;
  }

  /** Takes the place of those that the face has on the desktop. Never fails towards its caller. */
  private async createShortcut(face: Face): Promise<void> {
    if (!this.isWindows()) return;
    const name = `create${face.key}Shortcut`;
    try {
      await this.replaceShortcut(face, name);
      this.log.info(`${name} success`);
    } catch (error) {
      this.log.error(`${name} error`, error);
    }
    this.needs.report({ itemname: face.reportItem }, { biz: "desktop" });
  }

  private async replaceShortcut(face: Face, logName: string): Promise<void> {
    const { executable, invokeShell, runTool = promisify(execFile) } = this.needs;
    await invokeShell("mainService.deleteAllShotcutInDesktop", [face.number], true);
    const language = await invokeShell("mainService.halyx_getHalyxLangConfig", [], true);
    this.log.info(`${logName} lang = `, language);
    const name = face.names[language === "zh-TW" || language === "en" ? language : "zh-CN"];
    const folder = dirname(executable);
    const icon = face.icon ? join(folder, face.icon) : executable;
    await runTool("wscript", [join(folder, "extensions/desktop.vbs"), executable, name, face.command, name, "", icon]);
  }
}
