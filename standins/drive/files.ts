/*
 * Lists the files and folders of a space and carries out changes to them. The dispatcher resolves
 * ids through the company, leaves the changes to `files`, and describes the outcome as records or
 * hands it to a task. Listings rest on the change counter of the space: the `seq` in one reply is
 * what the client sends for the next page or the next round. A folder listing is the listing of
 * its space narrowed to one place, which is why entries that have left the folder need a separate
 * list.
 */
import {
  Vldiskfilecomm_ObjectStatus as ObjectStatus,
  Vldiskfilecomm_OpType as OpType,
  Vorlix_NewFileMgrFunc as Func,
} from "@/common/wire/files";
import { OperationCodes as codes, SpaceType } from "@/common/wire/spaces";
import { accessOf } from "../company/accessChanges";
import { Refusal, type Member } from "../company/company";
import { restoredTo } from "../company/fileChanges";
import { historyOf, Space, type Entry, type Place } from "../company/space";
import type { World } from "../world";
import { byFunc, done, memberEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood, type Fields } from "./form";
import { readKnownIds } from "./knownIds";
import { avatarUrl, describeFile, describePlaces, nameOf, pathOf } from "./records";
import type { Tasks } from "./tasks";

const fileFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  space_id: "text",
  father_id: "text",
  file_id: "text",
  file_ids: "list",
  doc_id: "text",
  seq: "number",
  start: "number",
  limit: "number",
  return_recent_files: "flag",
  incremental: "text",
  bg_call: "flag",
  new_name: "text",
  star: "flag",
  async: "flag",
  timestamp: "number",
  replace: "flag",
} as const;

/**
 * Derived from the table, so a field added there is known to the listing functions too.
 */
type FileFields = Fields<typeof fileFields>;

/**
 * `disk/newfilemgr`. A listing from `seq` 0 has what is there, a later one what has changed since, deleted or closed to the
 * member included (`file_status` 2); its `seq` is where the next page or the next listing begins. The recycle bin is the
 * listing of the member's bin space: `oper_time` and `recycle_del_vid` tell when and by whom, `recycle_ori_space_id` where.
 */
export function fileEndpoints(world: World, tasks: Tasks): Endpoints {
  const { company, files } = world;
  return {
    "disk/newfilemgr": memberEndpoint(fileFields, (fields, member) => {
      const { func, file_id: id = "", file_ids: ids, doc_id: docId = "" } = fields;
      const target = { spaceId: fields.space_id ?? "", folderId: fields.father_id ?? "" };
      const describe = (entry: Entry): object => describeFile(world, member, entry);
      // Looks up every one of `file_ids` for the operation given, in the order sent. The
      // forwarding replies below are built from it.
      const entries = (operation: number): Entry[] => ids.map((asked) => company.entryFor(member, asked, operation));
      return byFunc(func, {
        [Func.kGetFileListWithSpace]: () => listSpace(world, member, fields),
        [Func.kGetFileListWithDir]: () => listFolder(world, member, fields),
        [Func.kGetFileInfo]: () => ({ file: describe(company.entryFor(member, id)) }),
        [Func.kFileDelete]: () => done(files.remove(member, ids)),
        [Func.kFileRename]: () => ({ file: describe(files.rename(member, id, fields.new_name ?? "")) }),
        [Func.kFileMove]: () => {
          // The move has been made by the time of the reply either way; `async` only chooses
          // between a task id and the moved records.
          const moved = files.move(member, ids, target, fields.replace);
          return fields.async ? { task_id: tasks.start(member, moved, []) } : { files: moved.map(describe) };
        },
        [Func.kFileCopy]: () => {
          // A copy is reported through a task whatever `async` says, and the task also receives
          // what could not be copied.
          const { copies, failed } = files.copy(member, ids, target, fields.replace);
          return { task_id: tasks.start(member, copies, failed) };
        },
        [Func.kFileStar]: () => {
          const entry = company.entryFor(member, id);
          // The star sits on this member's own mark of the entry, kept by `vid`. A request without
          // `star` takes it away.
          entry.markOf(member.vid).isStarred = fields.star ?? false;
          return done(entry.space.touch(entry));
        },
        [Func.kFileRestore]: () => ({ file: describe(files.restore(member, id)) }),
        [Func.kFileDeletePermanently]: () => {
          // A single `file_id` wins over `file_ids`. `req_cnt` counts what was asked for, the
          // refused ones included: three ids of which one is refused still give 3.
          const asked = id ? [id] : ids;
          const { affected, refused } = files.purge(member, asked);
          return { no_auth_cnt: refused, affected, req_cnt: asked.length };
        },
        [Func.kGetFileRestorePath]: () => {
          const entry = files.binned(member, id, codes.kOperation_SpaceObjRestore);
          const place = restoredTo(entry);
          // `father_delete` tells that the entry would not return to the place it was deleted
          // from, because `restoredTo` has chosen another.
          return { restore_path: pathOf(place).map(nameOf).join("/"), father_delete: place !== entry.place };
        },
        // The path can contain the space, which has no file record and is dropped here. The detail
        // variant below keeps it.
        [Func.kGetFileFullPath]: () => ({
          files: pathOf(company.entryFor(member, id)).flatMap((at) => (at instanceof Space ? [] : describe(at))),
        }),
        [Func.kGetFileFullPathForDetail]: () => {
          const path = pathOf(company.entryFor(member, id));
          // Both lists come from one path, so the name and the id at the same index belong
          // together.
          return { father_name: path.map(nameOf), father_id: path.map((at) => at.id) };
        },
        [Func.kGetDocPathList]: () => ({ doc_path_list: describePlaces(company, member, docId) }),
        [Func.kGetFileRecord]: () => ({
          cgi_oper_record_list: recordsOf(world, company.entryFor(member, id, codes.kOperation_SpaceObjHistory)),
        }),
        [Func.kGenSchemeCode]: () => ({
          scheme_code: company.codeOf(
            entries(codes.kOperation_SpaceObjForward)
              .map((entry) => entry.id)
              .join(),
          ),
        }),
        // The store ids stand in the order of `file_ids`, and the client has nothing else to match
        // them by.
        [Func.kChangeHxStoreId]: () => ({
          hx_store_id: entries(codes.kOperation_SpaceObjForward).map(({ facts }) => `hx.${facts.storeId}`),
        }),
        [Func.kChangeHxFileCard]: () => ({
          file_forward_infos: entries(codes.kOperation_SpaceObjForward).map(({ id: file_id, facts }) => ({
            store_info: { file_id, name: facts.name, store_id: facts.storeId, size: facts.sizeBytes },
          })),
        }),
        // Run for the lookups with the download operation alone; `void` discards the entries, as
        // the reply does not carry them.
        [Func.kReportFileMarkSync]: () => done(void entries(codes.kOperation_SpaceFileDownload)),
        [Func.kReportFileMarkNotSync]: () => ({}),
      });
    }),
  };
}

function listSpace(world: World, member: Member, { space_id: id = "", seq = 0, start = 0, limit = 0 }: FileFields): object {
  const space = world.company.spaceFor(member, id);
  // Every other space is listed by change counter with no filter on place, so entries at any depth
  // are included.
  if (space.type !== SpaceType.spaceRecycle) return pageOf(world, member, space, seq, limit, () => true);
  // The bin is paged by position: `start` 20 and `limit` 10 give items 20 to 29. A `limit` of 0
  // means everything from `start` on.
  const binned = world.files.binOf(member).slice(start, limit ? start + limit : undefined);
  // The keys after the spread replace those of the file record: the entry appears as a live child
  // of the bin space and not of the folder it was deleted from.
  const describe = (entry: Entry): object => ({
    ...describeFile(world, member, entry),
    space_id: id,
    father_id: id,
    file_status: ObjectStatus.kObjectLive,
    oper_time: entry.deletion?.atS,
  });
  // Always 0, since the bin is read afresh by `start` and `limit` and has no later changes to ask
  // for.
  return { seq: 0, files: binned.map(describe) };
}

/** `incremental` names the children that the client knows: those that went elsewhere come as `self_files`. */
function listFolder(world: World, member: Member, fields: FileFields): object {
  const { space_id: spaceId = "", father_id: folderId = "", seq = 0, limit = 0, incremental = "" } = fields;
  const folder = world.company.placeFor(member, spaceId, folderId);
  const space = folder instanceof Space ? folder : folder.space;
  // Compares the parent by identity, so only direct children are listed and not what lies in
  // subfolders.
  const page = pageOf(world, member, space, seq, limit, (entry) => entry.place === folder);
  const known = readKnownIds(incremental).flatMap((id) => world.company.entry(id) ?? []);
  // The page above cannot show a child that has moved away, as its place no longer matches. If the
  // client knows a, b and c and b was moved, b comes here; so does a child that the member can no
  // longer see. Ids without an entry were dropped before.
  const gone = known.filter((entry) => entry.place !== folder || !world.company.sees(member, entry));
  return { ...page, self_files: gone.map((entry) => describeFile(world, member, entry)) };
}

function pageOf(
  world: World,
  member: Member,
  space: Space,
  seq: number,
  asked: number,
  isListed: (entry: Entry) => boolean,
): { seq: number; files: object[] } {
  // A 0 on either side means no bound, hence `Infinity`. Asked for 500 with a largest page of 200
  // gives 200; with both 0 the listing comes in one page.
  const limit = Math.min(asked || Infinity, world.company.settings.largestPage || Infinity);
  if (seq > space.changeCount) throw new Refusal(notUnderstood, `the change counter has not reached ${seq}`);
  // Shared by `sees` and `describeFile` for the whole page, and new on each call, so that nothing
  // noted for one request reaches the next.
  const known = new Map<Place, number>();
  const files: object[] = [];
  for (const entry of space.changedAfter(seq)) {
    // A listing from 0 leaves out what the member cannot see. A later one must pass it on, or the
    // client would keep showing an entry that has since been closed to it.
    if (!isListed(entry) || (seq === 0 && !world.company.sees(member, entry, known))) continue;
    // Reached only when one more entry is due than fits. One less than its change number makes the
    // next page begin with that entry: with changes 4, 7 and 9 and a limit of 2, the reply holds 4
    // and 7 and `seq` 8. This relies on `changedAfter` giving entries in rising order of
    // `lastChange`.
    if (files.length === limit) return { seq: entry.lastChange - 1, files };
    files.push(describeFile(world, member, entry, known));
  }
  // The counter itself and not the last listed change, so that changes skipped by the filter are
  // not gone through again next time.
  return { seq: space.changeCount, files };
}

/** Newest first. */
function recordsOf(world: World, entry: Entry): object[] {
  const { company, origin } = world;
  const log = historyOf(entry);
  // `toReversed` copies, which leaves `log` oldest first for counting versions. `ver` is one more
  // than the updates up to and including the record: for create, update, rename, update the
  // versions are 1, 2, 2, 3, sent in reverse.
  return log.toReversed().map(({ kind, by, atS, name, version }, at) => {
    // May find nobody for the `vid` on record; the avatar is then empty, while the name still
    // comes from `nameOf`.
    const member = company.member(by);
    return {
      oper_vid: by,
      oper_type: kind,
      file_name: name,
      file_id: entry.id,
      store_id: version.storeId,
      oper_time: atS,
      file_size: version.sizeBytes,
      father_name: nameOf(entry.place),
      share_auth: accessOf(entry).link,
      oper_avatar: member ? avatarUrl(origin, member) : "",
      oper_name: company.nameOf(by),
      ver: log.slice(0, log.length - at).filter(({ kind }) => kind === OpType.kOpUpdate).length + 1,
      content: "",
      param_json: "",
      oper_corp_name: company.name,
      oper_is_personal: false,
      id_type: 0,
    };
  });
}
