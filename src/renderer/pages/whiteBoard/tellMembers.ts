/*
 * Sends the notices of an announcement: a push for each person named, one more for the rest if
 * wanted, and a notify call for the space. All are started without waiting for one another.
 */
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import type { I18n } from "@/renderer/i18n/i18n";
import type { Api } from "@/renderer/platform/Api";
import { announcementOf } from "@/renderer/spaces/useAnnouncements";

type Space = Readonly<Record<"id" | "name", string>>;
type Calls = Pick<Api, "pushwhiteboard" | "notifywhiteboard">;

/** Whoever is named gets a message, once, with the line that names them first; `toAll` reaches the others, too. */
export async function tellMembers(
  { pushwhiteboard, notifywhiteboard }: Calls,
  translate: I18n["translate"],
  { id, name: x }: Space,
  { mentions, summary }: Pick<WrittenDocument, "mentions" | "summary">,
  toAll: boolean,
): Promise<void> {
  const of = announcementOf(id);
  // A Map keeps the last entry for a key, so the reversal makes the first mention win: 7 "一", 9
  // "二", 7 "三" leaves "一" for 7.
  const lines = new Map(mentions.toReversed().map(({ vid, text }) => [vid, text]));
  const named = [...new Set(mentions.map(({ vid }) => vid))];
  const toNamed = translate("在空间【{x}】的公告中 @ 我", { x });
  const messages = named.map((vid) =>
    pushwhiteboard({ ...of, push_all: false, push_vids: [vid], subtitle: toNamed, content: lines.get(vid) ?? "" }),
  );
  if (toAll) {
    const subtitle = translate("在空间【{x}】的公告中 @ 所有人", { x });
    messages.push(pushwhiteboard({ ...of, push_all: true, no_push_vids: named, subtitle, content: summary }));
  }
  // Waits for all of them and doesn't reject when some do, so the caller isn't told of a failed
  // message.
  await Promise.allSettled([...messages, notifywhiteboard(of)]);
}
