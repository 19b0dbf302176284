import { AwayCopy } from "@/node/model/db_model/user_domain_model/AwayCopy";
import { BegunDownload } from "@/node/model/db_model/user_domain_model/BegunDownload";
import { BegunUpload } from "@/node/model/db_model/user_domain_model/BegunUpload";
import { CorpItem, CorpItemLocalFields } from "@/node/model/db_model/user_domain_model/CorpItem";
import { FileItem, FileItemLocalFields } from "@/node/model/db_model/user_domain_model/FileItem";
import { FolderReplacement } from "@/node/model/db_model/user_domain_model/FolderReplacement";
import { DisclosureAnswer } from "@/node/model/db_model/user_domain_model/DisclosureAnswer";
import {
  hasTransfer,
  isDeleted,
  isInTransfer,
  isKept,
  isLive,
  isMisplaced,
  isNeverListed,
  isNewFile,
  isNumbered,
  isOtherVersion,
  isOutOfStep,
  isRestricted,
  isStarred,
  isUnsent,
} from "@/node/model/db_model/user_domain_model/fileRules";
import { copyColumns } from "@/node/model/db_model/user_domain_model/knownCopy";
import { LeftPlace } from "@/node/model/db_model/user_domain_model/LeftPlace";
import { RecentFileItem } from "@/node/model/db_model/user_domain_model/RecentFileItem";
import { RoomItem, RoomItemLocalFields } from "@/node/model/db_model/user_domain_model/RoomItem";
import { RowTable } from "@/node/model/db_model/user_domain_model/RowTable";

export const fileTable = new RowTable("File", FileItemLocalFields, FileItem);
export const roomTable = new RowTable("Room", RoomItemLocalFields, RoomItem);
export const corpTable = new RowTable("Corp", CorpItemLocalFields, CorpItem);
export const recentFileTable = new RowTable("RecentFileItem", RecentFileItem, RecentFileItem);
export const awayCopyTable = new RowTable("AwayCopy", AwayCopy, AwayCopy);
export const folderReplacementTable = new RowTable("FolderReplacement", FolderReplacement, FolderReplacement);
export const begunUploadTable = new RowTable("BegunUpload", BegunUpload, BegunUpload);
export const begunDownloadTable = new RowTable("BegunDownload", BegunDownload, BegunDownload);
export const leftPlaceTable = new RowTable("LeftPlace", LeftPlace, LeftPlace);
export const disclosureAnswerTable = new RowTable("DisclosureAnswer", DisclosureAnswer, DisclosureAnswer);

/**
 * All that the orders of a file list need. They stand in the index, so that a long folder is read from there alone: its rows
 * lie scattered over the file, and the more so the larger the store is.
 */
const listColumns = [
  "isSaveAs",
  "file_status",
  "file_type",
  "newSortedFilename",
  "mtime",
  "size",
  "name",
  "update_name",
  "open_time",
  "ctime",
  "file_id",
];

/** A search looks at every live file, and at the place of an index only there: the rows themselves are ten times as long. */
const searchColumns = ["mtime", "corpId", "space_id", "name", "file_type", "doc_id", "creater_vid"];

const copiesColumns = [...copyColumns.filter((column) => column !== "diskPath"), "isSaveAs", "father_id"];

const indexTexts = [
  "File_file_id on File(file_id)",
  `File_children on File(father_id, ${listColumns.join(", ")})`,
  "File_space_id on File(space_id)",
  "File_doc_id on File(doc_id) where doc_id<>''",
  "File_relativeIds on File(relativeIds)",
  "File_relativePath on File(relativePath)",
  // All that the sync drive compares stands in the index: the rows themselves are wide, and there may be 100,000 of them.
  `File_copiesOfSpace on File(space_id, diskPath, ${copiesColumns.join(", ")}) where diskPath<>''`,
  `File_misplaced on File(space_id) where ${isMisplaced}`,
  `File_numbered on File(space_id) where ${isNumbered}`,
  "File_statIno on File(statIno) where diskPath<>''",
  `File_search on File(${searchColumns.join(", ")}) where ${isLive}`,
  `File_sent on File(uploadFilePath) where ${isNewFile}`,
  "File_uploadFilePath on File(uploadFilePath) where uploadFilePath<>''",
  "File_uploadFileId on File(uploadFileId) where uploadFileId<>''",
  `File_deleted on File(space_id) where ${isDeleted}`,
  `File_outOfStep on File(relativeIds) where ${isOutOfStep}`,
  `File_outOfStep_space on File(space_id) where ${isOutOfStep}`,
  // Few, while of a large space hardly anything may be kept here: all the rest is out of step.
  `File_otherVersion on File(space_id) where ${isOtherVersion}`,
  `File_neverListed on File(relativeIds) where ${isNeverListed}`,
  `File_inTransfer on File(relativeIds) where ${isInTransfer}`,
  `File_unsent on File(relativeIds) where ${isUnsent}`,
  `File_restricted on File(father_id) where ${isRestricted}`,
  `File_kept on File(space_id) where ${isKept}`,
  "File_savedAs on File(corpId) where isSaveAs=1",
  `File_starred on File(corpId) where ${isStarred}`,
  `File_hasTransfer on File(corpId) where ${hasTransfer}`,
  "Room_space_id on Room(space_id)",
  "Room_corpId on Room(corpId)",
  "RecentFileItem_corpId on RecentFileItem(corpId, modifyTime)",
  "RecentFileItem_fileItemId on RecentFileItem(fileItemId)",
  "AwayCopy_file_id on AwayCopy(file_id)",
  "LeftPlace_diskPath on LeftPlace(space_id, diskPath)",
  "DisclosureAnswer_diskPath on DisclosureAnswer(space_id, diskPath)",
];

/**
 * Whenever something restricted leaves its place on this machine, the place is noted in the same transaction, whoever has changed the row:
 * the member, a colleague, or the program. What was answered about the place before is void.
 */
const noteLeftPlaces = [
  "before delete on File when old.diskPath<>''",
  "before update of diskPath on File when old.diskPath not in ('', new.diskPath)",
].map(
  (event, at) => `create trigger if not exists File_left${at} ${event}
  and exists(select 1 from File where local_id=old.local_id and ${isRestricted}) begin
    delete from LeftPlace where space_id=old.space_id and diskPath=old.diskPath;
    delete from DisclosureAnswer where space_id=old.space_id and diskPath=old.diskPath;
    insert into LeftPlace(space_id,diskPath,file_id,file_type)
      values(old.space_id, old.diskPath, old.file_id, old.file_type);
  end;`,
);

export const userTables = [
  fileTable,
  roomTable,
  corpTable,
  recentFileTable,
  awayCopyTable,
  folderReplacementTable,
  begunUploadTable,
  begunDownloadTable,
  leftPlaceTable,
  disclosureAnswerTable,
] as const;
export const userIndexTexts: readonly string[] = [
  "DROP INDEX IF EXISTS File_copies;", // of an earlier build: each write took twice as long with it
  ...indexTexts.map((text) => `CREATE INDEX IF NOT EXISTS ${text};`),
  ...noteLeftPlaces,
];
