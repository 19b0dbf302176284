import type { SQLiteHelper } from "@quorvane/nm-db";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import { baseColumns } from "@/node/model/db_model/user_domain_model/FileItem";
import { hasWholeVersion, isKept } from "@/node/model/db_model/user_domain_model/fileRules";
import { awayCopyTable } from "@/node/model/db_model/user_domain_model/tables";

const { DownloadFail, DownloadSuccess, Idle, UploadSuccess } = TransformSubState;
const { Not_Synced_Download, Synced_OutOfDate, Synced_UpToDate } = VersionState;

/** More are not remembered. */
const mostDrives = 3;

const base = baseColumns.join(",");
const noBase = baseColumns.map((column) => `${column}=''`).join(",");
const copied = awayCopyTable.columns.filter((column) => ![awayCopyTable.key, "driveMark"].includes(column)).join(",");

const isKnown = "corpId=:corpId and (diskPath<>'' or statIno<>'' or baseStoreId<>'')";
const isBack = "corpId=:corpId and driveMark=:to";
const known = `select file_id from AwayCopy where ${isBack}`;
const kept = (columns: string, id: string): string => `(select ${columns} from AwayCopy where file_id=${id} and driveMark=:to)`;
/** One that had not got to its place yet still has to come. */
const wasWhole = kept(`${hasWholeVersion}`, "File.file_id");
const state = `case when file_type<>2 then versionState when store_id=baseStoreId and ${wasWhole} then ${Synced_UpToDate}
  else ${Synced_OutOfDate} end`;

const putBy = [
  // Builds that know nothing of these rows leave them when their folder comes back.
  `delete from AwayCopy where corpId=:corpId and driveMark=:from`,
  `insert into AwayCopy(driveMark,${copied}) select :from,${copied} from File where ${isKnown} and file_id<>'' and isSaveAs=0`,
  // One that held nothing, because it stood there for a moment only, is not worth a place.
  `insert into AwayCopy(driveMark,corpId,file_id,statIno) select :from,corpId,space_id,statIno from Room
    where corpId=:corpId and exists(select 1 from AwayCopy where driveMark=:from)`,
  `insert into AwayCopy(driveMark,corpId,file_id,baseSize) select :from,corpid,corpid,driveCount from Corp
    where corpid=:corpId and exists(select 1 from AwayCopy where driveMark=:from)`,
  `delete from AwayCopy where corpId=:corpId and driveMark<>:to and driveMark not in
    (select driveMark from AwayCopy where corpId=:corpId group by driveMark order by max(id) desc limit ${mostDrives})`,
  // Those that the member keeps come again: as downloads that have failed do.
  `update File set transformSubState=${DownloadFail}
    where corpId=:corpId and diskPath<>'' and file_type=2 and ${isKept}
      and transformSubState in (${Idle},${DownloadSuccess},${UploadSuccess})`,
  `update File set versionState=${Not_Synced_Download} where corpId=:corpId and diskPath<>'' and file_type=2`,
  `update File set ${noBase} where ${isKnown}`,
];

const bringBack = [
  `update File set (${base})=${kept(base, "File.file_id")} where isSaveAs=0 and file_id in (${known})`,
  `update File set versionState=${state} where file_id in (${known}) and diskPath<>''`,
  `update File set transformSubState=${DownloadSuccess}
    where file_id in (${known}) and diskPath<>'' and file_type=2 and transformSubState=${DownloadFail}`,
  `update Room set statIno=${kept("statIno", "Room.space_id")} where space_id in (${known})`,
  // What the server has deleted meanwhile has to go here, too.
  `insert into File(file_status,${copied}) select 2,${copied} from AwayCopy where ${isBack} and diskPath<>''
    and space_id in (select space_id from Room) and file_id not in (select file_id from File)`,
  `delete from AwayCopy where ${isBack}`,
];

type Drives = { readonly corpId: string; readonly from: string; readonly to: string };

/**
 * Another drive folder has taken the place of the last one. What is known of copies belongs to the folder in which they lie: it is put by
 * under that folder's mark, and comes back with it.
 */
export async function exchangeCopies(store: SQLiteHelper, drives: Drives): Promise<void> {
  await store.runTogether(async () => {
    for (const text of [...putBy, ...bringBack]) {
      const names = Array.from(text.matchAll(/:(\w+)/g), ([, name]) => name as keyof Drives);
      await store.update(
        text.replaceAll(/:\w+/g, "?"),
        names.map((name) => drives[name]),
      );
    }
  });
}
