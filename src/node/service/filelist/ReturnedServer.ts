import { VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_ObjectStatus } from "@/common/wire/files";
import { baseColumns, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { SignIn } from "@/node/service/login/SignIn";

const { Synced_LocalChanged, Synced_OutOfDate } = VersionState;
type ReturnedServerParts = Pick<LocalFiles, "disk" | "privateFolder"> & { readonly fileEvents: Pick<FileEvents, "emit"> };

/**
 * The server has come back from its own backup, and knows nothing of what was done since. Copies on this machine may be the last ones of
 * that: they must seem neither deleted nor out of date, but new, or changed by the member.
 */
export class ReturnedServer {
  private readonly log = new Logger("node/service/ReturnedServer");

  constructor(
    private readonly signIn: Pick<SignIn, "tables" | "vid">,
    private readonly parts: ReturnedServerParts,
  ) {}

  /** Before the rows follow `listed`, which is all that the space has now. */
  async forget(spaceId: string, listed: readonly Vorlix_FileInfo[]): Promise<void> {
    const { files } = this.signIn.tables;
    const records = new Map(listed.map((record) => [record.file_id, record]));
    const forgotten: FileItem[] = [];
    const places: string[] = [];
    const store = await files.getSqliteHelper();
    await store.runTogether(async () => {
      await files.forgetSeqIds(spaceId);
      const edits: FileItem[] = [];
      for (const row of await files.listFileItemBySpaceId(spaceId)) {
        if (row.file_id === "" || row.isSaveAs !== 0 || !isLive.holds(row)) continue;
        const record = records.get(row.file_id);
        if (record) {
          if (isOtherVersion(row, record)) edits.push(keepVersion(row, record));
          continue;
        }
        if (row.diskPath !== "") places.push(this.parts.disk.copyPath(row));
        // What not everybody may read counts as closed to the member, and does not go up.
        row.recycle_del_vid = (await this.parts.privateFolder.isMeantFor(row)) ? "" : this.signIn.vid;
        row.file_status = Vldiskfilecomm_ObjectStatus.kObjectDeleted;
        row.forgetCopy();
        forgotten.push(row);
      }
      await files.updateColumns(edits, [...baseColumns, "versionState"]);
      await files.updateColumns(forgotten, [...baseColumns, "file_status", "recycle_del_vid"]);
      await files.forgetDeleted(forgotten);
    });
    this.log.warn("the server has gone back, and has forgotten so many entries:", spaceId, forgotten.length);
    const folderIds = forgotten.map(({ father_id }) => father_id);
    this.parts.fileEvents.emit("ROWS_FOLLOWED", { renamed: [], sent: [], folderIds, movedIds: [] });
    this.parts.fileEvents.emit("PLACES_DOUBTED", places);
  }
}

/** Edits that have still to go up are one anyway. */
const isOtherVersion = (row: FileItem, { store_id }: Vorlix_FileInfo): boolean =>
  row.isFile() && row.diskPath !== "" && row.versionState !== Synced_LocalChanged && row.baseStoreId !== store_id;

/** A version that the server has forgotten is the next one of what it has, unless that was changed since. Then both stay. */
function keepVersion(row: FileItem, { store_id, size, md5, mtime }: Vorlix_FileInfo): FileItem {
  const isNext = mtime < row.mtime;
  const base = isNext ? { baseStoreId: store_id, baseSize: size, baseMD5: md5.toLowerCase() } : { baseSize: "", baseMD5: "" };
  return Object.assign(row, { ...base, localBaseMTime: "", versionState: isNext ? Synced_LocalChanged : Synced_OutOfDate });
}
