/*
 * Serves the news of a member's spaces and keeps track of how much of it has been read. A space
 * stores one number for each member: how many entries of that member's filtered news are read,
 * counted from the oldest. Listing and counting compare against this number, and marking as read
 * raises it to the present length.
 */
import { Vorlix_MsgListFunc as ListFunc, Vorlix_MsgMgrFunc as MgrFunc } from "@/common/wire/messages";
import type { Member } from "../company/company";
import type { Space } from "../company/space";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";

const listFields = { func: "number", corp_id: "id", room_ids: "list" } as const;
const mgrFields = { func: "number", corp_id: "id", room_id: "text" } as const;

/**
 * What a member did is no news to that member. The read count refers to positions in this filtered
 * list, so both must go on using the same filter.
 */
const newsFor = ({ news }: Space, { vid }: Member) => news.filter(({ by }) => by !== vid);
const readUpTo = ({ newsReadBy }: Space, { vid }: Member): number => newsReadBy.get(vid) ?? 0;

/**
 * With five entries, two of them the member's own, and a read count of 1, this gives 3 - 1 = 2.
 */
export const countUnread = (space: Space, member: Member): number => newsFor(space, member).length - readUpTo(space, member);

/**
 * What colleagues have done in the member's spaces. `kGetMsgList` answers `msg_list[{space_id, msg_time, type, vid, name,
 * file_id, file_name, is_read}]`, newest first, `type` being what was done.
 */
export function messageEndpoints({ company }: World): Endpoints {
  return {
    "disk/msglist": memberEndpoint(listFields, ({ func, room_ids: ids }, member) => {
      // Looked up before `func` is considered, so both functions go through `spaceFor` for every
      // id.
      const spaces = ids.map((id) => company.spaceFor(member, id));
      return byFunc(func, {
        [ListFunc.kGetMsgRedPointOnly]: () => ({
          red_point: spaces.reduce((sum, space) => sum + countUnread(space, member), 0),
        }),
        // `is_read` needs positions counted from the oldest, so the list is turned round only
        // after mapping. With three entries and a count of 2, positions 0 and 1 are read, and
        // position 2 comes first in the reply.
        [ListFunc.kGetMsgList]: () => ({
          msg_list: spaces.flatMap((space) =>
            newsFor(space, member)
              .map(({ kind, by, atS, entry, name }, at) => ({
                space_id: space.id,
                msg_time: atS,
                type: kind,
                vid: by,
                name: company.nameOf(by),
                file_id: entry.id,
                file_name: name,
                is_read: at < readUpTo(space, member),
              }))
              .reverse(),
          ),
        }),
      });
    }),

    "disk/msgmgr": memberEndpoint(mgrFields, ({ func, room_id: id = "" }, member) =>
      byFunc(func, {
        [MgrFunc.kMsgMarkReadAll]: () => {
          const space = company.spaceFor(member, id);
          space.newsReadBy.set(member.vid, newsFor(space, member).length);
          return {};
        },
      }),
    ),
  };
}
