import { MSG_MISSION } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { Upload } from "@/node/service/transfer/Upload";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

/** What tells whether anybody has touched the file on the server since. */
const versionOf = ({ store_id, name, father_id }: Pick<FileItem, "store_id" | "name" | "father_id">): string =>
  JSON.stringify([store_id, name, father_id]);

/**
 * Programs save under a temporary name and then rename it over the old file. Where the temporary file was quicker on its way up it is
 * removed from the server again, once the new version of the real one is there.
 */
export class EarlyUploads {
  private readonly log = new Logger("DriveIndexer");
  /** New files of this machine since the program has started, as they were then. */
  private readonly sent = new Map<number, string>();
  /** By the file that has taken the place of an early one. */
  private readonly leftovers = new Map<number, number>();

  constructor(
    private readonly files: UserTables["files"],
    private readonly operator: Pick<FileOperator, "delete">,
  ) {}

  listen(missions: Pick<MissionManager, "on">): () => void {
    return missions.on(MSG_MISSION.COMPLETE, (done) => void this.take(done.filter((mission) => mission.isUpload())));
  }

  /** `row` was renamed over the copy of `other`. `isSent` tells whether the server has what lies there now: before, nothing is removed. */
  async replace(row: FileItem, other: FileItem, isSent: boolean): Promise<void> {
    if (!this.sent.has(row.local_id!)) return;
    this.leftovers.set(other.local_id!, row.local_id!);
    if (isSent) await this.clear(other.local_id!);
  }

  private async take(uploads: readonly Upload[]): Promise<void> {
    for (const { fileItemId, isOverrideUpload, storeId: store_id, name, parentId: father_id } of uploads)
      if (!isOverrideUpload) this.sent.set(fileItemId, versionOf({ store_id, name, father_id }));
    for (const { fileItemId } of uploads) await this.clear(fileItemId);
  }

  private async clear(id: number): Promise<void> {
    const leftover = this.leftovers.get(id);
    if (leftover === undefined) return;
    this.leftovers.delete(id);
    try {
      const row = await this.files.getFileItemById(leftover);
      if (row && versionOf(row) === this.sent.get(leftover)) await this.operator.delete([leftover], row.corpId);
    } catch (error) {
      this.log.warn("a temporary file stays on the server", error);
    }
  }
}
