import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { Vorlix_FilehubFunc as Func } from "@/common/wire/fileServices";
import { SpaceType } from "@/common/wire/spaces";
import type { Member } from "../company/company";
import { entryId, ownFolders } from "../company/entryFacts";
import { nowS, type Entry } from "../company/space";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { describeFile } from "./records";

const firstExpireTimeS = 15 * 86_400;

const hubFields = { func: "number", vid: "id", corp_id: "id", expire_time: "number" } as const;

/** How long each member keeps files there. */
export class Filehub {
  private readonly expireTimes = new Map<Member, number>();

  expireTimeOf(member: Member): number {
    return this.expireTimes.get(member) ?? firstExpireTimeS;
  }

  setExpireTime(member: Member, seconds: number): void {
    this.expireTimes.set(member, seconds);
  }
}

/**
 * `disk/filehub`: the member's folder for files that are deleted after a while. Besides `func`, `vid` and `corp_id`, with
 * `Vorlix_FilehubFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetExpiringFiles | `expire_time` (seconds) | `filehub_expire_files`, `Vorlix_FileInfo` records that so short a time would delete |
 * | kSetExpireTime | `expire_time` (seconds) | empty |
 *
 * The folder's id and the time in force come with `disk/getcorpstatistic`: `filehub_path filehub_expire_time`.
 */
export function filehubEndpoints(world: World): Endpoints {
  const { company, filehub } = world;
  return {
    "disk/filehub": memberEndpoint(hubFields, ({ func, expire_time: seconds = 0 }, member) => {
      const own = company.ownSpace(member, SpaceType.spaceSelf);
      const hub = own.entries.get(entryId(own, EntryType.kEntryDir, ownFolders.filehub));
      const isExpired = (entry: Entry): boolean => entry.facts.changedAtS + seconds < nowS();
      return byFunc(func, {
        [Func.kGetExpiringFiles]: () => ({
          filehub_expire_files: [...(hub?.children ?? [])].filter(isExpired).map((entry) => describeFile(world, member, entry)),
        }),
        [Func.kSetExpireTime]: () => {
          filehub.setExpireTime(member, seconds);
          return {};
        },
      });
    }),
  };
}
