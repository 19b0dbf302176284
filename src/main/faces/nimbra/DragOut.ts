import { existsSync, statSync } from "node:fs";
import { Logger } from "@/common/logsink";
import type { Shell } from "@/main/shell/index";

/** Halyx finds under this name on the clipboard which file of the drive it is given. */
const cardFormat = "nimbraDragCardUrl";
/** Pages find here which files a drag carries, to move them. */
const pageFormat = "nb_movefileids";

/** Gives kept files to whatever program the member drops them on. */
export class DragOut {
  private readonly log = new Logger("DragOut");

  constructor(private readonly shell: Pick<Shell, "desktop" | "driveWindows" | "halyx" | "invoke">) {}

  /** Other programs get the first file; our own lists know of all. */
  async dragFiles(fileIds: readonly string[]): Promise<void> {
    const [first] = fileIds;
    if (first === undefined) return;
    await this.startDrag((await this.shell.invoke("FileManager.getLocalPathByFileRemoteId", first)) ?? "", first, fileIds);
  }

  async startDrag(path: string, fileId: string, allIds: readonly string[] = [fileId]): Promise<void> {
    const { desktop, driveWindows } = this.shell;
    const window = driveWindows.getInstanceMainWindow();
    if (!window || !existsSync(path)) return this.log.warn("nothing to drag at", path);
    // The button may be up again at any moment: the card comes while the file is on its way.
    const card = this.writeDataToClipboardForDrag(path, fileId).catch((error: unknown) => {
      this.log.error("the dragged file has no card", error);
      return undefined;
    });
    try {
      const icon = await desktop.system.fileIcon(path);
      await desktop.drag.start(window, { file: path, icon, data: { [pageFormat]: JSON.stringify(allIds) } });
    } finally {
      await (
        await card
      )?.();
    }
  }

  /** What it answers brings back what the member had copied. */
  async writeDataToClipboardForDrag(path: string, fileId: string): Promise<() => Promise<void>> {
    const { desktop, halyx, invoke } = this.shell;
    const file = await invoke("FileManager.getFileInfoByFileId", fileId);
    const card = {
      file_path: path,
      timestamp: Date.now(),
      file_name: file?.name ?? "",
      file_size: Number(file?.size ?? statSync(path).size),
      file_id: fileId,
    };
    const text = await halyx.halyx_encryptKeyWithToken(JSON.stringify({ files: [card] }));
    return desktop.clipboard.lend({ formats: { [cardFormat]: Buffer.from(`tknimbra://${text}`) } });
  }
}
