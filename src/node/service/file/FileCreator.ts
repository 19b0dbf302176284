/*
 * Asks the server to create a folder or an online document and gives back its row. Both ways take
 * the record out of the answer with `madeBy` and hand it to `saveRecords`. They differ in when
 * they return: `createDirectory` waits until the row is stored and its place on disk has been
 * dealt with, while `createDoc` builds a row in memory and leaves the storing to run on.
 */
import { VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { Vorlix_FileCreateFunc as Func } from "@/common/wire/files";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Vorlix_FileCreateRsp } from "@/node/model/logic_model/disk";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { look } from "@/node/service/disk/Stats";
import type { FileOperatorParts } from "@/node/service/file/FileOperatorParts";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";

/** How the server numbers whose template it is, by the level that pages give. */
const templateFuncs: Readonly<Record<number, number>> = { 3: 0, 2: 1, 1: 2 };

/** Makes folders and online documents. */
export class FileCreator {
  private readonly log = new Logger("FileOperator");

  constructor(
    private readonly parts: FileOperatorParts,
    private readonly builder: Pick<FileItemBuilder, "fillRedundantFieldsWithRoomInfo">,
  ) {}

  /** `path`: where the member has made the folder already. */
  async createDirectory(name: string, corpId: string, spaceId: string, fatherId: string, path = ""): Promise<FileItem> {
    const { server, saveRecords, local, news, signIn } = this.parts;
    const { files } = signIn.tables;
    const parent = { corp_id: corpId, space_id: spaceId, father_id: fatherId };
    // Read before the server is asked, so `made` describes the folder as it was when the call
    // came, not what may lie at `path` after the wait.
    const made = path === "" ? undefined : await look(path);
    const record = madeBy(await server.create({ ...parent, func: Func.kNewCreateDir, name }));
    // Has to be awaited: the next line reads the stored row back, and a missing row ends the call.
    await saveRecords([record], spaceId);
    const folder = await files.getFileItemByRemoteFileId(record.file_id);
    if (!folder) throw new Error(`folder ${record.file_id} is not stored`);
    folder.versionState = VersionState.Synced_UpToDate; // there is nothing in it
    await files.updateVersionState(folder);
    // Without a path the folder is made on disk; with one, the member's own folder is taken over.
    const place = path === "" ? local.paths.mkdirForFileItem(folder) : local.tree.claimFolder(folder, path, made);
    // A failure on disk is only logged. The folder exists on the server by now, so it is still
    // announced and returned.
    await place.catch((error: unknown) => this.log.error("a new folder is not here yet", error));
    news.folderAdded(folder);
    return folder;
  }

  /** The row may not be stored yet: the document opens at once. */
  async createDoc(
    func: number,
    name: string,
    corpId: string,
    spaceId: string,
    fatherId: string,
    tplId = "",
    tplLevel = 1,
  ): Promise<FileItem> {
    const { server, saveRecords, signIn } = this.parts;
    const place = { corp_id: corpId, space_id: spaceId, father_id: fatherId, name };
    // A template's level chooses the function number: level 3 gives 0, level 2 gives 1, and level
    // 1 or a level not in the table gives 2.
    const reply = await (tplId === ""
      ? server.create({ ...place, func, tpl_id: tplId })
      : server.createFromTemplate({ ...place, func: templateFuncs[tplLevel] ?? 2, doc_id: tplId }));
    const record = madeBy(reply);
    // `doc_path` stands in the answer itself, not in the record, so it has to be copied
    // separately.
    const row = Object.assign(new FileItem(), { corpId, versionState: VersionState.Synced_UpToDate, doc_path: reply.doc_path });
    row.fillValueFromMemoryModel(record);
    const room = await signIn.tables.rooms.getRoomByRoomId(spaceId);
    await this.builder.fillRedundantFieldsWithRoomInfo(row, room, record);
    // Not awaited, so the `catch` is needed: without it a failed save would be an unhandled
    // rejection.
    saveRecords([record], spaceId).catch((error: unknown) => this.log.error("a new document is not stored", error));
    return row;
  }
}

function madeBy({ new_file_2: file, item }: Vorlix_FileCreateRsp): Vorlix_FileInfo {
  // The record may come in either of two fields; `new_file_2` wins if both are there.
  const record = file ?? item;
  if (!record) throw new Error("the answer has no file");
  return record;
}
