/*
 * Answers calls made for Windows by passing them on to a registry store, the clipboard and the
 * system shell that it is given. It keeps no state of its own; removing files is the one thing it
 * does itself, within the limits of the profile.
 */
import { rm } from "node:fs/promises";
import { liesBelow } from "@/common/node/liesBelow";
import type { RegistryValues } from "@/common/node/registry";
import type { Clipboard, SystemShell, WindowsApi } from "@/desktop/types";

/** What callers use of Windows' own services, answered by the means of this system. */
export class WindowsStandIn implements WindowsApi {
  constructor(
    private readonly profile: string,
    private readonly registry: RegistryValues,
    private readonly clipboard: Clipboard,
    private readonly system: SystemShell,
  ) {}

  addRegAttribute(key: string, name: string, value: string): Promise<void> {
    return this.registry.write(key, name, value);
  }

  readRegAttribute(key: string, name: string): Promise<string> {
    return this.registry.read(key, name);
  }

  readRegAttributeFromHKLM(key: string, name: string): Promise<string> {
    return this.registry.read(key, name, "machine");
  }

  removeRegAttribute(key: string, name: string): Promise<void> {
    return this.registry.remove(key, name);
  }

  readFileListFromClipBoard(): readonly string[] {
    return this.clipboard.readFiles();
  }

  copyFileListToClipBoard(paths: readonly string[]): Promise<boolean> {
    return this.copyFileListToClipBoardMultiType(paths);
  }

  async copyFileListToClipBoardMultiType(paths: readonly string[], text?: string, format?: string): Promise<boolean> {
    // An empty text is still put on, but one without a format name is dropped. Files and text go
    // in a single write, so that neither replaces the other.
    const formats = text !== undefined && format ? { [format]: Buffer.from(text, "utf8") } : {};
    await this.clipboard.write({ files: paths, formats });
    // There is no false: a failed write rejects instead.
    return true;
  }

  getFileTypeOpenList(extension: string): Promise<readonly string[]> {
    return this.system.fileTypePrograms(extension);
  }

  /** Shortcuts are only ever made on Windows. */
  async deleteAllShotcutInDesktop(): Promise<void> {}

  /** No higher rights are needed for what lies in the profile, and nothing else is removed. */
  async deleteFileHighLevel(_program: string, path: string): Promise<void> {
    if (!(await liesBelow(this.profile, path))) throw new Error(`${path} is not ours to remove`);
    // `force` makes a file that is already gone count as removed; a folder is still refused, as
    // `recursive` is not set.
    await rm(path, { force: true });
  }
}
