import { Vorlix_NotifyCenterFunc as Func } from "@/common/wire/messages";
import { pushMessage, type KeptMessage } from "../company/messages";
import type { ByLanguage, Language } from "../languages";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";

const fields = {
  func: "number",
  corp_id: "id",
  vid: "id",
  before: "id",
  limit: "number",
  ids: "list",
  read_id: "id",
} as const;

/**
 * `disk/notifycenter`: what the drive has to tell the member. Besides `func`, `corp_id` and `vid`, with `Vorlix_NotifyCenterFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetNotifyList | `before limit`: the newest older than that one, or `ids` | `items has_more unread`, the oldest first |
 * | kGetNotifyRedPoint | `read_id`: that one and all before it have been read | `unread` |
 */
export function notifyCenterEndpoints(world: World): Endpoints {
  const { company } = world;
  const { messages } = company;
  return {
    "disk/notifycenter": memberEndpoint(fields, ({ func, before, limit = 0, ids, read_id: readId }, { vid }, language) => {
      const describe = (message: KeptMessage): unknown => writeOut(message, world.origin, language);
      return byFunc(func, {
        [Func.kGetNotifyList]: () => {
          const all = messages.of(vid);
          const unread = messages.countUnread(vid);
          const named = all.filter(({ msg_id }) => ids.includes(String(msg_id)));
          if (ids.length > 0) return { items: named.map(describe), has_more: false, unread };
          const end =
            before === undefined
              ? all.length
              : Math.max(
                  all.findIndex(({ msg_id }) => msg_id === before),
                  0,
                );
          const start = Math.max(end - limit, 0);
          return { items: all.slice(start, end).map(describe), has_more: start > 0, unread };
        },
        [Func.kGetNotifyRedPoint]: () => {
          if (readId !== undefined) {
            messages.markRead(vid, readId);
            pushMessage(company, vid); // to the member's other clients
          }
          return { unread: messages.countUnread(vid) };
        },
      });
    }),
  };
}

/** For who reads it now: where the server answers is known only while it runs, and the language may have changed. */
function writeOut(value: unknown, origin: string, language: Language): unknown {
  if (typeof value === "string") return value.replaceAll("{server}", origin);
  if (Array.isArray(value)) return value.map((one) => writeOut(one, origin, language));
  if (typeof value !== "object" || value === null) return value;
  if (language in value) return writeOut((value as ByLanguage<unknown>)[language], origin, language);
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, writeOut(part, origin, language)]));
}
