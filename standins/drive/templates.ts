import type { DocTemplate } from "@/common/contract/documentServices";
import { documentKindOf, Vorlix_DocTplMgrFunc as Func } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { NoticeType } from "@/common/wire/notices";
import { DriveResult } from "@/common/wire/results";
import { Refusal, type Member } from "../company/company";
import { tell } from "../company/news";
import { nowS } from "../company/space";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { drawCover } from "./templateCovers";

export type Template = {
  readonly tpl_id: string;
  readonly type: number;
  readonly tpl_name: string;
  readonly cata: string;
  /** What a document made from it begins with. */
  readonly text: string;
  /** Nothing for the maker's; for the company's, no member. */
  readonly of?: "company" | bigint;
};

/** By `type` of a template. */
export const templateKinds: Readonly<Record<number, number>> = {
  1: EntryType.kEntryWordV2,
  2: EntryType.kEntryExcelV2,
  3: EntryType.kEntryCollectTable,
};

const names: Readonly<Record<number, Readonly<Record<string, readonly string[]>>>> = {
  1: { 会议: ["会议纪要", "周例会"], 项目管理: ["需求文档", "项目周报", "复盘总结"], 人事行政: ["入职指南", "离职交接"] },
  2: { 人事行政: ["考勤表", "值班表"], 财务: ["报销明细", "年度预算"], 项目管理: ["排期表", "缺陷跟踪"] },
  3: { 信息收集: ["活动报名", "健康登记"], 反馈: ["满意度调查"] },
};

const texts: Readonly<Record<number, (name: string) => string>> = {
  1: (name) => `${name}\n\n一、背景\n\n二、内容\n\n三、后续安排\n`,
  2: () => "日期\t负责人\t事项\t状态\n\t\t\t\n\t\t\t",
  3: (name) => `${name}\n姓名\n部门\n备注`,
};

const publicOnes: readonly Template[] = Object.entries(names).flatMap(([type, categories]) =>
  Object.entries(categories).flatMap(([cata, titles]) =>
    titles.map((tpl_name, at) => ({
      tpl_id: `tpl_${type}_${cata}_${at}`,
      type: Number(type),
      tpl_name,
      cata,
      text: texts[Number(type)]?.(tpl_name) ?? "",
    })),
  ),
);
const ofCompany: Template = {
  tpl_id: "tpl_1_company_0",
  type: 1,
  tpl_name: "公司公告",
  cata: "企业模板",
  text: "公司公告\n\n各位同事：\n",
  of: "company",
};

/** What new online documents can begin from. */
export class Templates {
  /** When each member last took one, by its id. */
  private readonly opened = new Map<Member, Map<string, number>>();
  private readonly own: Template[] = [];

  get all(): readonly Template[] {
    return [...publicOnes, ofCompany, ...this.own];
  }

  /** Forms are named without the beginning that their documents' ids have. */
  find(id: string): Template | undefined {
    return this.all.find(({ tpl_id }) => tpl_id === id || tpl_id === `c2_${id}`);
  }

  add(template: Template): void {
    this.own.push(template);
  }

  /** A document as a template of the member's own. */
  keep(world: World, by: Member, name: string, docId: string): string {
    const tpl_id = `tpl_${world.company.newId()}`;
    const type = documentKindOf(docId) === "excel" ? 2 : 1;
    this.own.push({ tpl_id, type, tpl_name: name, cata: "", text: world.company.texts.read(docId).text, of: by.vid });
    tellTemplate(world, by, "added");
    return tpl_id;
  }

  rename(template: Template, name: string): void {
    this.own.splice(this.own.indexOf(template), 1, { ...template, tpl_name: name });
  }

  remove(template: Template): void {
    this.own.splice(this.own.indexOf(template), 1);
  }

  noteUse(by: Member, { tpl_id: id }: Template): void {
    const uses = this.opened.get(by) ?? new Map<string, number>();
    uses.delete(id); // the latest comes last
    this.opened.set(by, uses.set(id, nowS()));
  }

  openedBy(member: Member): object[] {
    const uses = [...(this.opened.get(member) ?? [])].reverse();
    return uses.flatMap(([id, atS], at) => {
      const template = this.find(id);
      return template ? [{ ...describeTemplate(template, at), open_time: atS }] : [];
    });
  }

  recommended(type: number): object[] {
    return Object.keys(names[type] ?? {}).map((cata, at) => {
      const items = publicOnes.filter((template) => template.type === type && template.cata === cata);
      return {
        cata,
        cata_order: at + 1,
        tpl_item: items.map((template, place) => ({ ...describeTemplate(template, place), cata_order: at + 1 })),
      };
    });
  }
}

const describeTemplate = ({ tpl_id, type, tpl_name, cata, text }: Template, at: number) => ({
  tpl_id,
  type,
  tpl_name,
  cata,
  title: tpl_name,
  desc: text.split("\n", 1)[0] ?? "",
  order: at + 1,
  tpl_lang: "zh",
  thumbnail: `data:image/svg+xml,${encodeURIComponent(drawCover(type, at + tpl_name.length))}`,
  mobile_thumbnail: "",
});

const changes = { added: 0, deleted: 1, renamed: 2 } as const;

/** Whoever may take it hears of it. */
function tellTemplate({ company }: World, by: Member, change: keyof typeof changes): void {
  const type = NoticeType.documentTemplatesChanged;
  const more = { msg_doctpl: { type: changes[change] } };
  tell(company, { type, by: by.vid, reaches: ({ vid }) => vid === by.vid, more });
}

const managed = {
  vid: "id",
  corp_id: "id",
  func: "number",
  tpl_id: "text",
  name: "text",
  tpl_name: "text",
  type: "number",
  cata: "text",
} as const;

/**
 * `disk/doctplmgr` has what the member has taken lately, and what is recommended. `doc/tplmgr` has all that there are, and changes one's
 * own: `func` 1 answers `tpl_info_all tpl_info_custom`, 2 renames (`tpl_id name`), 3 deletes (`tpl_id`), 4 adds a template's record.
 */
export function templateEndpoints(world: World): Endpoints {
  const { company, templates } = world;
  return {
    "disk/doctplmgr": memberEndpoint({ func: "number", vid: "id", corp_id: "id" }, ({ func }, member) =>
      byFunc(func, {
        [Func.kOpenTplList]: () => ({ tpl_open_item: templates.openedBy(member) }),
        [Func.kRecommendTplList]: () => ({
          tpl_word_item: templates.recommended(1),
          tpl_excel_item: templates.recommended(2),
          tpl_form_item: templates.recommended(3),
        }),
      }),
    ),

    "doc/tplmgr": memberEndpoint(managed, ({ func, tpl_id: id = "", name = "", ...record }, member) => {
      const ownOne = (): Template => {
        const template = templates.find(id);
        if (template?.of !== member.vid) throw new Refusal(DriveResult.documentDeleted, "the member has no such template");
        return template;
      };
      const describe = (template: Template, at: number): Partial<DocTemplate> & object => ({
        ...describeTemplate(template, at),
        order: String(at + 1),
        cata_order: "1",
        user_level: template.of === undefined ? 1 : template.of === "company" ? 2 : 3,
      });
      return byFunc(func, {
        1: () => ({
          tpl_info_all: templates.all.filter(({ of }) => typeof of !== "bigint").map(describe),
          tpl_info_custom: templates.all.filter(({ of }) => of === member.vid).map(describe),
        }),
        2: () => {
          if (name.trim() === "") throw new Refusal(DriveResult.notAllowed, "a template needs a name");
          templates.rename(ownOne(), name);
          tellTemplate(world, member, "renamed");
          return {};
        },
        3: () => {
          templates.remove(ownOne());
          tellTemplate(world, member, "deleted");
          return {};
        },
        4: () => {
          const tpl_id = `tpl_${company.newId()}`;
          const { type = 1, tpl_name = "", cata = "" } = record;
          templates.add({ tpl_id, type, tpl_name, cata, text: texts[type]?.(tpl_name) ?? "", of: member.vid });
          tellTemplate(world, member, "added");
          return { tpl_id };
        },
      });
    }),
  };
}
