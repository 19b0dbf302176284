import { documentAddressOf } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { MessageType, SpaceEvent } from "@/common/wire/messages";
import { SpaceType } from "@/common/wire/spaces";
import type { AccessChanges } from "./accessChanges";
import { isShared, type Company } from "./company";
import type { Member } from "./directory";
import { kindOfEntry } from "./entryFacts";
import { writeMessage, type NewMessage } from "./messages";
import type { Entry, Space } from "./space";
import { lastDayS } from "./words";

/** One message of each kind, for those that people try the program as. The server's address stands for "{server}" in them. */
export function growMessages(company: Company, access: AccessChanges): void {
  const documents = company.findEntries(({ facts }) => kindOfEntry(facts.kind) === "word");
  const colleague = company.members[12] as Member;
  for (const member of company.members.slice(0, 2)) {
    const space = company.spacesOf(member).find(isShared) as Space;
    const file = [...space.entries.values()].find(({ facts }) => facts.kind === EntryType.kEntryFile) as Entry;
    const document = documents.find((entry) => company.sees(member, entry)) as Entry;
    const messages = describeAll({ company, colleague, space, file, document });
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

function describeAll({ company, colleague, space, file, document }: Subjects): NewMessage[] {
  const shareCode = company.shareCodeOf(document);
  const documentUrl = documentAddressOf("{server}", { page: "document", kind: "word", id: document.facts.docId, shareCode });
  const spaceEvent = { icon_url: "", space_id: space.id, file_id: file.id, dest_id: file.place.id };
  const usage = "企业存储空间已使用 92%，请在月底前联系管理员。查看用量";
  return [
    {
      type: MessageType.text,
      message: `${colleague.name} 邀请你体验 <a href="{server}/disk/downloadapp">新版客户端</a>`,
    },
    {
      type: MessageType.markdown,
      message: `<h2>本周更新</h2><ul><li>大文件上传更快</li><li>共享空间可以<b>置顶</b></li></ul><p>详情见<a href="{server}/disk/downloadapp">发布说明</a></p>`,
    },
    {
      type: MessageType.text,
      message: usage,
      link_message: { begin_pos: usage.length - 4, end_pos: usage.length, url: "{server}/disk/downloadapp" },
    },
    {
      type: MessageType.spaceEvent,
      card_message: {
        ...spaceEvent,
        row1: "你已加入共享空间",
        row2: space.name,
        row3: `${colleague.name} 将你添加为可编辑成员`,
        msgtype: SpaceEvent.MT_BeAddMember,
        file_id: "",
      },
    },
    {
      type: MessageType.spaceEvent,
      card_message: {
        ...spaceEvent,
        row1: "文件已被删除",
        row2: "旧版报价.xlsx",
        row3: colleague.name,
        msgtype: SpaceEvent.MT_DelFile,
      },
    },
    {
      type: MessageType.documentShared,
      share_approve_card: {
        row1: "文档已共享给你",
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
        row1: "文件已转发给你",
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
        title_msg: { content: [`${colleague.name} 在文档中提到了你`] },
        title: document.facts.name,
        content: "第 3 题的措辞请再看一下，访谈周四开始。",
        image_url: "",
        doc_url: documentUrl,
      },
    },
    {
      type: MessageType.boardMention,
      white_board_card: {
        title_msg: { content: [`${colleague.name} 在公告中提到了你`] },
        title: space.name,
        content: "周五之前把清单补齐，谢谢！",
        image_url: "",
        space_id: space.id,
      },
    },
    {
      type: MessageType.text,
      h5_message: {
        title: "春季发布会回顾：三款新品，一次看完",
        pic_url: `{server}/disk/thumbnail/${encodeURIComponent(file.id)}.svg`,
        pc_jump_url: "{server}/disk/downloadapp",
        app_jump_url: "",
      },
    },
    { type: MessageType.recalled },
    { type: 99 },
  ];
}
