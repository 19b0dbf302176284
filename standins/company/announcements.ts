/*
 * Keeps a space's announcement and spreads word of it. Storing the text, notifying clients and
 * writing to those mentioned are separate calls, so a caller combines them as needed. Whoever has
 * some right in the space counts as one of its people.
 */
import { MessageType } from "@/common/wire/messages";
import { NoticeType } from "@/common/wire/notices";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import type { Company } from "./company";
import type { Member } from "./directory";
import { writeMessage } from "./messages";
import { tell } from "./news";
import { nowS, type Space } from "./space";

export const membersOf = (company: Company, space: Space): Member[] =>
  company.members.filter((member) => company.rightIn(space, member) !== AuthType.kNoAuth);

/** Unread for all but its writer. */
export function writeAnnouncement(space: Space, { vid }: Member, content: string): void {
  // The whole object is replaced, so a new text starts with a fresh set of readers, and those who
  // had read the old one count as unread again.
  space.announcement = { content, by: vid, atS: nowS(), readBy: new Set([vid]) };
}

export function tellOfAnnouncement(company: Company, space: Space, { vid }: Member): void {
  tell(company, {
    type: NoticeType.announcementChanged,
    by: vid,
    place: space,
    // Tested per member against the space's grants, so those who have quit it are not reached.
    reaches: (member) => company.rightIn(space, member) !== AuthType.kNoAuth,
    more: { msg_whiteboard: { corp_id: company.id, space_id: space.id, vid } },
  });
}

/** What the notification centre shows those who are named in it. */
export function mentionInAnnouncement(
  company: Company,
  space: Space,
  by: Member,
  to: readonly Member[],
  { subtitle, content }: Readonly<Record<"subtitle" | "content", string>>,
): void {
  const card = {
    title_msg: { content: [`${by.name} ${subtitle}`] },
    title: space.name,
    content,
    image_url: "",
    space_id: space.id,
  };
  for (const member of to) writeMessage(company, member, { type: MessageType.boardMention, white_board_card: card });
}
