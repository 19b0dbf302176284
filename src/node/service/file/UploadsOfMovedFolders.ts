import { dirname } from "node:path";
import { Logger } from "@/common/logsink";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileOperatorParts } from "@/node/service/file/FileOperatorParts";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import { pathBelow } from "@/node/service/disk/FileUtils";

/**
 * Lets uploads go on into folders that have gone to another space, where these have new ids. What lies in the drive folder moves with its
 * folder, and goes up from there.
 */
export class UploadsOfMovedFolders {
  private readonly log = new Logger("FileOperator");

  constructor(
    private readonly parts: Pick<FileOperatorParts, "signIn" | "local" | "missions" | "request">,
    private readonly builder: Pick<FileItemBuilder, "createUploadFileItem">,
  ) {}

  /** Before the rows of the old folder go. Never fails: the move goes on in any case. */
  async redirect(from: FileItem, to: FileItem): Promise<void> {
    try {
      const seen = new Set<number | undefined>();
      // More may be handed over meanwhile.
      for (let hasMore = from.isDirectory(); hasMore;) hasMore = await this.sendOnInto(from, to, seen);
    } catch (error) {
      this.log.error(`uploads into ${from.name} end with its move`, error);
    }
  }

  /** But for those that it has `seen`. False when there were no others. */
  private async sendOnInto(from: FileItem, to: FileItem, seen: Set<number | undefined>): Promise<boolean> {
    const { signIn, local, missions } = this.parts;
    const { files, rooms } = signIn.tables;
    const root = local.disk.getDriveRoot();
    const isOutside = ({ uploadFilePath }: FileItem): boolean => pathBelow(root, uploadFilePath) === undefined;
    const uploads = (await files.getNewFilesInside(from)).filter((row) => isOutside(row) && !seen.has(row.local_id));
    if (uploads.length === 0) return false;
    for (const { local_id } of uploads) seen.add(local_id);
    const stopped = new Set(uploads.filter((row) => missions.stateOf(row).step === "stopped").map(({ local_id }) => local_id));
    await missions.stop(uploads.map(({ local_id = 0 }) => local_id));
    const room = await rooms.getRoomByRoomId(to.space_id);
    const folders = await this.pairFolders(uploads, from, to);
    const redirected: FileItem[] = [];
    for (const row of await files.readAgain(uploads)) {
      const folder = folders.get(row.father_id);
      if (!room || !folder || !row.isUploadingFileItem()) continue; // some may have been through just before
      const next = await this.builder.createUploadFileItem(row.uploadFilePath, room, folder, Number(row.size));
      redirected.push(Object.assign(next, { local_id: row.local_id }));
    }
    await files.save(redirected, "FileOperator");
    await missions.upload(
      redirected.filter(({ local_id }) => !stopped.has(local_id)),
      "Client",
    );
    // A retry begins them in the new folder.
    const resting = redirected.flatMap(({ local_id = 0 }) => (stopped.has(local_id) ? local_id : []));
    await missions.cancel(await missions.add(resting, { syncType: 1 }, "Client"));
    return true;
  }

  /** By the ids of those that the uploads were to go into. */
  private async pairFolders(uploads: readonly FileItem[], from: FileItem, to: FileItem): Promise<ReadonlyMap<string, FileItem>> {
    const { signIn, request } = this.parts;
    const { files } = signIn.tables;
    const pairs = new Map([[from.file_id, to]]);
    const deeper = uploads.filter(({ father_id }) => father_id !== from.file_id);
    if (deeper.length === 0) return pairs;
    await request.fetch(to.space_id, to.file_id);
    await request.fetchDirRecursively(to.local_id!);
    const places = new Map((await files.getFoldersOfSubtree(to)).map((folder) => [folder.relativePath, folder]));
    // By the places of the uploads: a list may have taken the rows of the old folders already.
    for (const { father_id, relativePath } of deeper) {
      const folder = places.get(to.relativePath + dirname(relativePath).slice(from.relativePath.length));
      if (folder) pairs.set(father_id, folder);
    }
    return pairs;
  }
}
