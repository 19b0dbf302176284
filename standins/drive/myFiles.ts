import { Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { Vorlix_MyFilesFunc as Func } from "@/common/wire/fileServices";
import { SpaceType } from "@/common/wire/spaces";
import { nowS, type Entry } from "../company/space";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { describeFile } from "./records";

const myFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  limit: "number",
  file_ids: "list",
  file_id: "text",
  oper_type: "number",
  store_id: "text",
} as const;

/**
 * `disk/myfiles`: the lists that each member has for themselves, over all spaces. Besides `func`, `vid` and `corp_id`, with
 * `Vorlix_MyFilesFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetRecentFiles | `limit` (0: all) | `files`, newest first, with the member's `oper_type` and `oper_time` |
 * | kDeleteRecentFiles | `file_ids` | empty; the files themselves stay |
 * | kReportOperation | `file_id oper_type store_id` | empty; download 9, open 14; `store_id` of an earlier version, or "" |
 * | kGetStarFiles | nothing | `files` with the member's star, newest first |
 *
 * `files` are `Vorlix_FileInfo` records; what was deleted or closed to the member since is left out.
 */
export function myFilesEndpoints(world: World): Endpoints {
  const { company, files } = world;
  return {
    "disk/myfiles": memberEndpoint(myFields, (fields, member) => {
      const usedAtS = (entry: Entry): number => entry.marks.get(member.vid)?.lastUse?.atS ?? 0;
      const describe = (entry: Entry): object => describeFile(world, member, entry);
      return byFunc(fields.func, {
        [Func.kGetRecentFiles]: () => {
          const used = company.findEntries((entry) => !entry.isFolder && usedAtS(entry) > 0 && company.sees(member, entry));
          used.sort((a, b) => usedAtS(b) - usedAtS(a));
          return { files: used.slice(0, fields.limit || undefined).map(describe) };
        },
        [Func.kDeleteRecentFiles]: () => {
          for (const id of fields.file_ids) delete company.entryFor(member, id).markOf(member.vid).lastUse;
          return {};
        },
        [Func.kReportOperation]: () => {
          const entry = company.entryFor(member, fields.file_id ?? "");
          entry.use(fields.oper_type ?? OpType.kOpUnknow, member.vid);
          if (fields.oper_type !== OpType.kOpOpen) return {};
          entry.markOf(member.vid).openedAtS = nowS();
          if (entry.facts.docId) files.list(member, SpaceType.spaceDocOpen, entry);
          return {};
        },
        [Func.kGetStarFiles]: () => {
          const starred = company.findEntries(
            (entry) => entry.marks.get(member.vid)?.isStarred === true && company.sees(member, entry),
          );
          return { files: starred.sort((a, b) => b.facts.changedAtS - a.facts.changedAtS).map(describe) };
        },
      });
    }),
  };
}
