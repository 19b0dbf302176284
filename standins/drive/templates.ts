import { Vorlix_DocTplMgrFunc as Func } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import type { Member } from "../company/company";
import { nowS } from "../company/space";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";

type Template = { readonly tpl_id: string; readonly type: number; readonly tpl_name: string; readonly cata: string };

/** By `type` of a template. */
export const templateKinds: Readonly<Record<number, number>> = {
  1: EntryType.kEntryWordV2,
  2: EntryType.kEntryExcelV2,
  3: EntryType.kEntryCollectTable,
};

const names: Readonly<Record<number, Readonly<Record<string, readonly string[]>>>> = {
  1: { 会议: ["会议纪要", "周例会"], 项目管理: ["需求文档", "项目周报", "复盘总结"] },
  2: { 人事行政: ["考勤表", "值班表"], 财务: ["报销明细", "年度预算"] },
  3: { 信息收集: ["活动报名", "健康登记"] },
};

const all: readonly Template[] = Object.entries(names).flatMap(([type, categories]) =>
  Object.entries(categories).flatMap(([cata, titles]) =>
    titles.map((tpl_name, at) => ({ tpl_id: `tpl_${type}_${cata}_${at}`, type: Number(type), tpl_name, cata })),
  ),
);

/** What new online documents can begin from. */
export class Templates {
  /** When each member last took one, by its id. */
  private readonly opened = new Map<Member, Map<string, number>>();

  find(id: string): Template | undefined {
    return all.find(({ tpl_id }) => tpl_id === id);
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
      return template ? [{ ...describe(template, at), open_time: atS }] : [];
    });
  }

  recommended(type: number): object[] {
    return Object.keys(names[type] ?? {}).map((cata, at) => {
      const items = all.filter((template) => template.type === type && template.cata === cata);
      return {
        cata,
        cata_order: at + 1,
        tpl_item: items.map((template, place) => ({ ...describe(template, place), cata_order: at + 1 })),
      };
    });
  }
}

const describe = (template: Template, at: number) => ({
  ...template,
  title: template.tpl_name,
  order: at + 1,
  tpl_lang: "zh",
  thumbnail: "",
  mobile_thumbnail: "",
});

export const templateEndpoints = ({ templates }: World): Endpoints => ({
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
});
