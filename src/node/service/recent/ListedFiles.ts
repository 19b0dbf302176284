import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";

/** The member's own side of a file. */
const marks = ["star", "oper_type", "oper_time", "open_time"] as const;

/** Keeps the rows of files from lists over all spaces: some lie in spaces whose files were never listed. */
export class ListedFiles {
  constructor(
    private readonly tables: Pick<UserTables, "files" | "rooms">,
    private readonly builder: FileItemBuilder,
  ) {}

  /**
   * Answers the rows in the order of the records. Of known files only the member's marks are taken over: a new name or place
   * belongs to the listing of the space, which carries it out on the disk. New rows get their place there as well.
   */
  async keep(records: readonly Vorlix_FileInfo[], corpId: string): Promise<FileItem[]> {
    const { files, rooms } = this.tables;
    const store = await files.getSqliteHelper();
    // Together, or another list adds the same file in between.
    return store.runTogether(async () => {
      const known = await files.getFileItemByRemoteFileIds(records.map(({ file_id }) => file_id));
      const spaces = await rooms.getRoomByRoomIds([...new Set(records.map(({ space_id }) => space_id))]);
      const rows = new Map(known.map((row) => [row.file_id, row]));
      for (const record of records) {
        const row = rows.get(record.file_id);
        if (row) for (const mark of marks) Object.assign(row, { [mark]: record[mark] });
        else rows.set(record.file_id, await this.newRow(record, spaces, corpId));
      }
      await files.updateColumns(known, marks);
      const added = [...rows.values()].filter(({ local_id }) => local_id === undefined);
      if (added.length > 0) await files.save(added, "ListedFiles");
      return records.flatMap(({ file_id }) => rows.get(file_id) ?? []);
    });
  }

  private async newRow(record: Vorlix_FileInfo, spaces: readonly RoomItem[], corpId: string): Promise<FileItem> {
    const row = Object.assign(new FileItem(), { corpId });
    row.fillValueFromMemoryModel(record);
    const space = spaces.find(({ roomId }) => roomId === record.space_id) ?? null;
    await this.builder.fillRedundantFieldsWithRoomInfo(row, space, record);
    return row;
  }
}
