/*
 * Puts a set of sample messages in the notification lists of the first two members. growMessages
 * finds a shared space, a file and a document for each of them, describeAll turns these into a
 * list of messages, and writeMessage stores them one after another with rising times. It has to
 * run when spaces, files and documents are already there, for these lookups do not handle a miss.
 * At the end access.apply is called for the colleague on a file in the member's own space, if
 * there is one.
 */
import { documentAddressOf } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { MessageType, SpaceEvent } from "@/common/wire/messages";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { written, type ByLanguage } from "../languages";
import type { AccessChanges } from "./accessChanges";
import { welcomeTo } from "./accessMessages";
import { isShared, type Company } from "./company";
import type { Member } from "./directory";
import { kindOfEntry } from "./entryFacts";
import { writeMessage, type NewMessage } from "./messages";
import type { Entry, Space } from "./space";
import { lastDayS } from "./words";

/** One message of each kind, for those that people try the program as. The server's address stands for "{server}" in them. */
export function growMessages(company: Company, access: AccessChanges): void {
  // Only this kind, because describeAll builds the document's address with the kind "word".
  const documents = company.findEntries(({ facts }) => kindOfEntry(facts.kind) === "word");
  // The thirteenth member; with fewer, the cast hides an undefined and reading its name fails.
  const colleague = company.members[12] as Member;
  for (const member of company.members.slice(0, 2)) {
    // The casts on this and the next two finds assert that there is a match. A member without a
    // shared space, a file in the first such space or a visible document makes the run throw.
    const space = company.spacesOf(member).find(isShared) as Space;
    const file = [...space.entries.values()].find(({ facts }) => facts.kind === EntryType.kEntryFile) as Entry;
    const document = documents.find((entry) => company.sees(member, entry)) as Entry;
    const messages = describeAll({ company, colleague, space, file, document });
    // Messages keeps them in the order written, so the times must rise with it. With 12 messages
    // the first is dated 84,000 seconds before lastDayS and the last 7,000. A msg_time in the
    // message itself would win, as it is spread later.
    for (const [at, message] of messages.entries())
      writeMessage(company, member, { msg_time: lastDayS - (messages.length - at) * 7_000, ...message });
    const own = [...company.ownSpace(member, SpaceType.spaceSelf).entries.values()];
    const wanted = own.find(({ facts }) => facts.kind === EntryType.kEntryFile);
    if (wanted) access.apply(colleague, wanted.id);
  }
}

type Subjects = {
  readonly company: Company;
  readonly colleague: Member;
  readonly space: Space;
  readonly file: Entry;
  readonly document: Entry;
};

/**
 * `where` brings the place in all three languages, so each sentence names it in its own.
 */
const mentions = ({ name }: Member, where: ByLanguage<string>) =>
  written(`${name} 在${where.zh}中提到了你`, `${name} 在${where.zh_HK}中提到了你`, `${name} mentioned you in ${where.en}`);

/**
 * Leaves out the times, which the caller adds by position, so the order of this list is the order
 * in time.
 */
function describeAll({ company, colleague, space, file, document }: Subjects): NewMessage[] {
  const shareCode = company.shareCodeOf(document);
  const documentUrl = documentAddressOf("{server}", { page: "document", kind: "word", id: document.facts.docId, shareCode });
  // Common to both space cards. Fields written after the spread win: the invitation sets file_id
  // to an empty string and so names the space but no file.
  const spaceEvent = { icon_url: "", space_id: space.id, file_id: file.id, dest_id: file.place.id };
  // The English warning ends in a space because the link text is joined straight on to it; the
  // Chinese ones end in a full-width stop and need none.
  const [warning, more] = [
    written(
      "企业存储空间已使用 92%，请在月底前联系管理员。",
      "企業儲存空間已使用 92%，請在月底前聯絡管理員。",
      "92% of the company's storage is used. Please ask an administrator before the end of the month. ",
    ),
    written("查看用量", "檢視用量", "See usage"),
  ];
  // The link spans the second part. For zh the warning has 25 characters and the whole text 29, so
  // begin_pos is 25 and end_pos 29, just past the last character.
  const usage = written(warning.zh + more.zh, warning.zh_HK + more.zh_HK, warning.en + more.en);
  // The last two entries carry a type and no content, so whatever shows them must do without the
  // fields of the others.
  return [
    {
      type: MessageType.text,
      message: written(
        `${colleague.name} 邀请你体验 <a href="{server}/disk/downloadapp">新版客户端</a>`,
        `${colleague.name} 邀請你體驗 <a href="{server}/disk/downloadapp">新版用戶端</a>`,
        `${colleague.name} invites you to try the <a href="{server}/disk/downloadapp">new version</a>`,
      ),
    },
    {
      type: MessageType.markdown,
      message: written(
        `<h2>本周更新</h2><ul><li>大文件上传更快</li><li>共享空间可以<b>置顶</b></li></ul><p>详情见<a href="{server}/disk/downloadapp">发布说明</a></p>`,
        `<h2>本週更新</h2><ul><li>大檔案上傳更快</li><li>共享空間可以<b>置頂</b></li></ul><p>詳情見<a href="{server}/disk/downloadapp">發行說明</a></p>`,
        `<h2>New this week</h2><ul><li>Large files go up faster</li><li>Shared spaces can be <b>pinned</b></li></ul><p>More in the <a href="{server}/disk/downloadapp">release notes</a></p>`,
      ),
    },
    {
      type: MessageType.text,
      message: usage,
      link_message: {
        begin_pos: written(warning.zh.length, warning.zh_HK.length, warning.en.length),
        end_pos: written(usage.zh.length, usage.zh_HK.length, usage.en.length),
        url: "{server}/disk/downloadapp",
      },
    },
    {
      type: MessageType.spaceEvent,
      card_message: {
        ...spaceEvent,
        ...welcomeTo(space, colleague, AuthType.kEdit),
        msgtype: SpaceEvent.MT_BeAddMember,
        file_id: "",
      },
    },
    {
      type: MessageType.spaceEvent,
      card_message: {
        ...spaceEvent,
        row1: written("文件已被删除", "檔案已被刪除", "A file was deleted"),
        row2: "旧版报价.xlsx",
        row3: colleague.name,
        msgtype: SpaceEvent.MT_DelFile,
      },
    },
    {
      type: MessageType.documentShared,
      share_approve_card: {
        row1: written("文档已共享给你", "文件已共享給你", "A document was shared with you"),
        row2: document.facts.name,
        row3: colleague.name,
        icon_url: "",
        msgtype: 0,
        doc_url: documentUrl,
      },
    },
    {
      type: MessageType.fileForwarded,
      share_approve_card: {
        row1: written("文件已转发给你", "檔案已轉傳給你", "A file was forwarded to you"),
        row2: file.facts.name,
        row3: colleague.name,
        icon_url: "",
        msgtype: 0,
        file_forward_info: {
          store_info: { file_id: file.id, name: file.facts.name },
          link_info: { url: `{server}/cgi-bin/disk/s?k=${company.shareCodeOf(file)}` },
        },
      },
    },
    {
      type: MessageType.documentMention,
      at_message: {
        title_msg: { content: [mentions(colleague, written("文档", "文件", "a document"))] },
        title: document.facts.name,
        content: "第 3 题的措辞请再看一下，访谈周四开始。",
        image_url: "",
        doc_url: documentUrl,
      },
    },
    {
      type: MessageType.boardMention,
      white_board_card: {
        title_msg: { content: [mentions(colleague, written("公告", "公告", "an announcement"))] },
        title: space.name,
        content: "周五之前把清单补齐，谢谢！",
        image_url: "",
        space_id: space.id,
      },
    },
    {
      type: MessageType.text,
      h5_message: {
        title: written(
          "春季发布会回顾：三款新品，一次看完",
          "春季發表會回顧：三款新品，一次看完",
          "Our spring event: three new products at a glance",
        ),
        pic_url: `{server}/disk/thumbnail/${encodeURIComponent(file.id)}.svg`,
        pc_jump_url: "{server}/disk/downloadapp",
        app_jump_url: "",
      },
    },
    { type: MessageType.recalled },
    { type: 99 },
  ];
}
