/*
 * Builds the cards that members read when access to an entry is asked for, decided on, or given by
 * adding them to a space. writeApplication sends one card, marked by its task id, to the company's
 * members who may share the entry. writeDecision later finds those cards by the same task id,
 * closes them, pushes them again and sends the applicant a card of their own. Texts come in
 * several languages, and the words for a right are looked up in one table.
 */
import { MessageType, SpaceEvent } from "@/common/wire/messages";
import { OperationCodes as codes, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { written, type ByLanguage } from "../languages";
import type { Company } from "./company";
import type { Member } from "./directory";
import { pushMessage, writeMessage } from "./messages";
import { Space, type Entry } from "./space";

/**
 * Only these rights have words of their own; for another one, such as kManage, the lookups below
 * fall back to otherRight.
 */
const rightTexts: Readonly<Record<number, ByLanguage<string>>> = {
  [AuthType.kPreviewOnly]: written("仅预览", "僅預覽", "View only"),
  [AuthType.kDownload]: written("可下载", "可下載", "Can download"),
  [AuthType.kEdit]: written("可编辑", "可編輯", "Can edit"),
};
const otherRight = written("", "", "");

/** Folders down to the entry, as people read them. */
const pathOf = ({ place, space }: Entry): string =>
  place instanceof Space ? space.name : `${pathOf(place)}/${place.facts.name}`;

/**
 * Only the file id is percent-encoded; the other ids go into the query as they are. For an entry
 * at the top of a space, place is the space itself, so folderid equals spaceid.
 */
const linkTo = ({ id }: Company, { space, place, id: fileId }: Entry): string =>
  `nimbra://public.action/openspace?corpid=${id}&spaceid=${space.id}&folderid=${place.id}&fileid=${encodeURIComponent(fileId)}`;

/** Everybody who may decide reads that somebody asks for access. */
export function writeApplication(company: Company, by: Member, entry: Entry, taskId: string): void {
  // Compares objects, not ids. Somebody from a partner company is not in the list, so the card
  // then names their home company, found by vid.
  const isOwn = company.members.includes(by);
  const share_apply_card = {
    title: written(
      `${by.name} 申请访问「${entry.facts.name}」`,
      `${by.name} 申請存取「${entry.facts.name}」`,
      `${by.name} asks for access to "${entry.facts.name}"`,
    ),
    description: pathOf(entry),
    reason: "",
    image_url: `{server}/disk/avatar/${by.vid}.svg`,
    apply_corp_name: isOwn ? "" : (company.homeOf({ to: "member", id: by.vid })?.name ?? ""),
    task_id: taskId,
    approve_text: written("授予权限", "授予權限", "Right"),
    menu: [AuthType.kPreviewOnly, AuthType.kDownload, AuthType.kEdit].map((key) => ({
      key,
      text: rightTexts[key] ?? otherRight,
    })),
    finish: false,
    finish_info: "",
  };
  // The applicant is skipped even if they may share the entry. The same card object goes to each
  // recipient.
  for (const member of company.members)
    if (member !== by && company.may(member, entry, codes.kOperation_SpaceObjShare))
      writeMessage(company, member, { type: 0, share_apply_card });
}

/** The others who could have decided see who did, and how; so does who has asked. */
export function writeDecision(
  company: Company,
  by: Member,
  applicant: Member,
  entry: Entry,
  taskId: string,
  right: number,
): void {
  const isGiven = right !== AuthType.kNoAuth;
  const given = rightTexts[right] ?? otherRight;
  // For kDownload the English text ends in "has agreed: Can download". Only kNoAuth counts as a
  // refusal.
  const finish_info = isGiven
    ? written(`${by.name} 已同意，${given.zh}`, `${by.name} 已同意，${given.zh_HK}`, `${by.name} has agreed: ${given.en}`)
    : written(`${by.name} 已拒绝`, `${by.name} 已拒絕`, `${by.name} has refused`);
  // One application lies with several members, so the match is by task id and not by message id.
  // The message and its card are copied, not altered in place, because the recipients were given
  // one shared card object.
  const changed = company.messages.change(
    ({ share_apply_card: card }) => card?.task_id === taskId,
    (message) => ({
      ...message,
      share_apply_card: message.share_apply_card && { ...message.share_apply_card, finish: true, finish_info },
    }),
  );
  // Changing the stored messages is one step and pushing them another; each changed message is
  // pushed to the member who holds it.
  for (const [vid, { msg_id }] of changed) pushMessage(company, vid, msg_id);
  writeMessage(company, applicant, {
    type: MessageType.fileForwarded,
    share_approve_card: {
      row1: isGiven
        ? written("你的访问申请已通过", "你的存取申請已通過", "You have been given access")
        : written("你的访问申请未通过", "你的存取申請未通過", "You have not been given access"),
      row2: entry.facts.name,
      row3: finish_info,
      icon_url: "",
      msgtype: 0,
      ...(isGiven && {
        file_forward_info: {
          store_info: { file_id: entry.id, name: entry.facts.name },
          link_info: { url: linkTo(company, entry) },
        },
      }),
    },
  });
}

/** What the card says to who has come into a space. */
export const welcomeTo = (space: Space, by: Member, right: number) => {
  const added = rightTexts[right] ?? otherRight;
  return {
    row1: written("你已加入共享空间", "你已加入共享空間", "You are now in a shared space"),
    row2: space.name,
    row3: written(
      `${by.name} 将你添加为${added.zh}成员`,
      `${by.name} 將你新增為${added.zh_HK}成員`,
      `${by.name} has added you${added.en && `: ${added.en}`}`,
    ),
  };
};

/** To who is a member of the space from now on. */
export function writeInvitation(company: Company, by: Member, to: Member, space: Space): void {
  // The right is read from the space here, so the grant must be in place before this call;
  // otherwise the card describes the right the member had before.
  writeMessage(company, to, {
    type: MessageType.spaceEvent,
    card_message: {
      ...welcomeTo(space, by, company.rightIn(space, to)),
      icon_url: "",
      msgtype: SpaceEvent.MT_BeAddMember,
      file_id: "",
      space_id: space.id,
      dest_id: "",
    },
  });
}
