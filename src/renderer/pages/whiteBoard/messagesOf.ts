import type { AnnouncementMessage } from "@/common/contract/boardServices";
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import type { I18n } from "@/renderer/i18n/i18n";

type Addressed = AnnouncementMessage & {
  /** Whom it is for, in words. */
  readonly to: string;
};

/** Whoever is named gets a message, once, with the line that names them first; `toAll` reaches the others, too. */
export function messagesOf(
  { mentions, summary }: Pick<WrittenDocument, "mentions" | "summary">,
  { spaceName: x, toAll }: { readonly spaceName: string; readonly toAll: boolean },
  translate: I18n["translate"],
): readonly Addressed[] {
  const named = new Map(mentions.toReversed().map((mention) => [mention.vid, mention]));
  const vids = [...new Set(mentions.map(({ vid }) => vid))];
  const toNamed = translate("在空间【{x}】的公告中 @ 我", { x });
  const messages = vids.map((vid): Addressed => {
    const { name = "", text = "" } = named.get(vid) ?? {};
    return { to: name, push_all: false, push_vids: [vid], subtitle: toNamed, content: text };
  });
  if (!toAll) return messages;
  const subtitle = translate("在空间【{x}】的公告中 @ 所有人", { x });
  return [...messages, { to: translate("所有人"), push_all: true, no_push_vids: vids, subtitle, content: summary }];
}
