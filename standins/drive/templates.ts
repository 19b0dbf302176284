/*
 * Builds a catalogue of document templates from tables by `type` and serves it at two addresses.
 * The built-in templates and the company's are constants made once at loading; `Templates` adds
 * the members' own to them and remembers when each member last used which. Requests find a
 * template by its id, change only the member's own, and then send that member a notice.
 * `describeTemplate` makes the common part of the records for both addresses, and each address
 * adds its own fields or overrides some.
 */
import type { DocTemplate } from "@/common/contract/documentServices";
import { documentKindOf, Vorlix_DocTplMgrFunc as Func } from "@/common/wire/documents";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { NoticeType } from "@/common/wire/notices";
import { DriveResult } from "@/common/wire/results";
import { Refusal, type Member } from "../company/company";
import { tell } from "../company/news";
import { nowS } from "../company/space";
import { readIn, written, type ByLanguage, type Language } from "../languages";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { drawCover } from "./templateCovers";

/**
 * `tpl_name`, `cata` and `text` are plain strings where a member supplied them and have one form
 * for each language where they come from the tables here, so they are read through `readIn`.
 */
export type Template = {
  readonly tpl_id: string;
  readonly type: number;
  readonly tpl_name: string | ByLanguage<string>;
  readonly cata: string | ByLanguage<string>;
  /** What a document made from it begins with. */
  readonly text: string | ByLanguage<string>;
  /** Nothing for the maker's; for the company's, no member. */
  readonly of?: "company" | bigint;
};

/** By `type` of a template. */
export const templateKinds: Readonly<Record<number, number>> = {
  1: EntryType.kEntryWordV2,
  2: EntryType.kEntryExcelV2,
  3: EntryType.kEntryCollectTable,
};

/**
 * These two categories stand under more than one kind, as the same objects. `recommended` compares
 * the kind as well as the category, so the templates of the kinds do not mix.
 */
const administration = written("人事行政", "人事行政", "People and office");
const projects = written("项目管理", "專案管理", "Projects");

/** By kind: each category, and what is in it. */
const names: Readonly<Record<number, ReadonlyArray<readonly [ByLanguage<string>, ReadonlyArray<ByLanguage<string>>]>>> = {
  1: [
    [
      written("会议", "會議", "Meetings"),
      [written("会议纪要", "會議記錄", "Meeting notes"), written("周例会", "週會", "Team meeting")],
    ],
    [
      projects,
      [
        written("需求文档", "需求文件", "Requirements"),
        written("项目周报", "專案週報", "Weekly report"),
        written("复盘总结", "專案回顧", "Review"),
      ],
    ],
    [administration, [written("入职指南", "到職指南", "First days"), written("离职交接", "離職交接", "Handover")]],
  ],
  2: [
    [administration, [written("考勤表", "出勤表", "Attendance"), written("值班表", "值班表", "Duty roster")]],
    [
      written("财务", "財務", "Finance"),
      [written("报销明细", "報銷明細", "Expenses"), written("年度预算", "年度預算", "Budget")],
    ],
    [projects, [written("排期表", "時程表", "Schedule"), written("缺陷跟踪", "缺陷追蹤", "Bug list")]],
  ],
  3: [
    [
      written("信息收集", "資訊收集", "Surveys"),
      [written("活动报名", "活動報名", "Sign up for an event"), written("健康登记", "健康登記", "Health check")],
    ],
    [written("反馈", "意見回饋", "Feedback"), [written("满意度调查", "滿意度調查", "Are you satisfied?")]],
  ],
};

/**
 * Makes the beginning of a document for each `type`, given the name in the language wanted. A
 * table's text leaves the name out and begins with its headings.
 */
const texts: Readonly<Record<number, (name: string) => ByLanguage<string>>> = {
  1: (name) =>
    written(
      `${name}\n\n一、背景\n\n二、内容\n\n三、后续安排\n`,
      `${name}\n\n一、背景\n\n二、內容\n\n三、後續安排\n`,
      `${name}\n\n1. Background\n\n2. Content\n\n3. Next steps\n`,
    ),
  2: () => {
    // Two rows of three tabs, which is four empty cells each, to match the four headings.
    const empty = "\n\t\t\t\n\t\t\t";
    return written(`日期\t负责人\t事项\t状态${empty}`, `日期\t負責人\t事項\t狀態${empty}`, `Date\tWho\tWhat\tStatus${empty}`);
  },
  3: (name) => written(`${name}\n姓名\n部门\n备注`, `${name}\n姓名\n部門\n備註`, `${name}\nName\nDepartment\nNotes`),
};

/**
 * Reads the name in each language first and then takes the text of that same language, so that a
 * heading and its body agree. A plain name appears as it is in all three.
 */
const textOf = (type: number, name: string | ByLanguage<string>): ByLanguage<string> => {
  // A type without an entry in `texts` gives an empty text instead of an error.
  const textIn = (language: Language): string => texts[type]?.(readIn(language, name))[language] ?? "";
  return written(textIn("zh"), textIn("zh_HK"), textIn("en"));
};

/**
 * Flattens the table into one list. An id is made of the type, the Chinese category and the place
 * within the category, as in `tpl_1_会议_0` for the first one; moving a title within its category
 * therefore changes ids. `cata` stays the very object from `names`, on which `recommended` relies.
 */
const publicOnes: readonly Template[] = Object.entries(names).flatMap(([type, categories]) =>
  categories.flatMap(([cata, titles]) =>
    titles.map((tpl_name, at) => ({
      tpl_id: `tpl_${type}_${cata.zh}_${at}`,
      type: Number(type),
      tpl_name,
      cata,
      text: textOf(Number(type), tpl_name),
    })),
  ),
);
const ofCompany: Template = {
  tpl_id: "tpl_1_company_0",
  type: 1,
  tpl_name: written("公司公告", "公司公告", "Announcement"),
  cata: written("企业模板", "企業範本", "Of the company"),
  text: written("公司公告\n\n各位同事：\n", "公司公告\n\n各位同事：\n", "Announcement\n\nDear colleagues,\n"),
  of: "company",
};

/** What new online documents can begin from. */
export class Templates {
  /** When each member last took one, by its id. */
  private readonly opened = new Map<Member, Map<string, number>>();
  /**
   * The only templates that can change: those of all members together, told apart by `of`.
   */
  private readonly own: Template[] = [];

  /**
   * A new array at each reading, so changes have to go to `own` and not to this result.
   */
  get all(): readonly Template[] {
    return [...publicOnes, ofCompany, ...this.own];
  }

  /** Forms are named without the beginning that their documents' ids have. */
  find(id: string): Template | undefined {
    // With `id` "7" this finds a template called "7" or "c2_7". The first match counts, in the
    // order of `all`: built-in, company's, members' own.
    return this.all.find(({ tpl_id }) => tpl_id === id || tpl_id === `c2_${id}`);
  }

  /**
   * Sends no notice, unlike `keep`; whoever calls it tells the member.
   */
  add(template: Template): void {
    this.own.push(template);
  }

  /** A document as a template of the member's own. */
  keep(world: World, by: Member, name: string, docId: string): string {
    const tpl_id = `tpl_${world.company.newId()}`;
    // Only a spreadsheet becomes type 2; a document of whatever other kind is kept as type 1.
    const type = documentKindOf(docId) === "excel" ? 2 : 1;
    // `of` holds the member's id, which is what later lets this member, and nobody else, rename or
    // remove it.
    this.own.push({ tpl_id, type, tpl_name: name, cata: "", text: world.company.texts.read(docId).text, of: by.vid });
    tellTemplate(world, by, "added");
    return tpl_id;
  }

  /**
   * Puts a changed copy in the same place, so id and order stay. The template must be the very
   * object held in `own`, as `ownOne` gives it: for another, `indexOf` gives -1 and `splice` would
   * replace the last one.
   */
  rename(template: Template, name: string): void {
    this.own.splice(this.own.indexOf(template), 1, { ...template, tpl_name: name });
  }

  /**
   * Needs an object out of `own` for the same reason as `rename`. Uses noted for it stay behind,
   * and `openedBy` passes over them.
   */
  remove(template: Template): void {
    this.own.splice(this.own.indexOf(template), 1);
  }

  /**
   * A map keeps a key's first place when it is set again, so the id is deleted before it is set.
   * That keeps the uses in order of time, which `openedBy` only has to reverse.
   */
  noteUse(by: Member, { tpl_id: id }: Template): void {
    const uses = this.opened.get(by) ?? new Map<string, number>();
    uses.delete(id); // the latest comes last
    this.opened.set(by, uses.set(id, nowS()));
  }

  openedBy(member: Member, language: Language): object[] {
    const uses = [...(this.opened.get(member) ?? [])].reverse();
    // A template removed since its use is left out, but its place still counts: if the second of
    // three is gone, the others have `order` 1 and 3.
    return uses.flatMap(([id, atS], at) => {
      const template = this.find(id);
      return template ? [{ ...describeTemplate(template, at, language), open_time: atS }] : [];
    });
  }

  /**
   * Goes by the categories in `names`, so a type without any gives an empty list. `order` starts
   * at 1 again in each category, while `cata_order` counts the categories.
   */
  recommended(type: number, language: Language): object[] {
    return (names[type] ?? []).map(([cata], at) => {
      // Categories are compared as objects, not by their text; this works because `publicOnes`
      // took them over from `names` unchanged.
      const items = publicOnes.filter((template) => template.type === type && template.cata === cata);
      return {
        cata: cata[language],
        cata_order: at + 1,
        tpl_item: items.map((template, place) => ({ ...describeTemplate(template, place, language), cata_order: at + 1 })),
      };
    });
  }
}

/**
 * The names of languages in the answers differ from the keys used here: `zh_HK` is given as "hk".
 */
const languageNames = written("zh", "hk", "en");

/**
 * `at` counts from 0 and becomes `order` from 1. It also varies the cover, together with the
 * length of the Chinese name, so the cover does not depend on the language: 项目周报 in place 1 gives
 * 1 + 4 = 5. `desc` is the first line of the text, which for the built-in tables is the row of
 * headings.
 */
function describeTemplate({ tpl_id, type, tpl_name, cata, text }: Template, at: number, language: Language) {
  const name = readIn(language, tpl_name);
  return {
    tpl_id,
    type,
    tpl_name: name,
    cata: readIn(language, cata),
    title: name,
    desc: readIn(language, text).split("\n", 1)[0] ?? "",
    order: at + 1,
    tpl_lang: languageNames[language],
    thumbnail: `data:image/svg+xml,${encodeURIComponent(drawCover(type, at + readIn("zh", tpl_name).length))}`,
    mobile_thumbnail: "",
  };
}

/**
 * The numbers by which the notice tells what happened.
 */
const changes = { added: 0, deleted: 1, renamed: 2 } as const;

/** Whoever may take it hears of it. */
function tellTemplate({ company }: World, by: Member, change: keyof typeof changes): void {
  const type = NoticeType.documentTemplatesChanged;
  const more = { msg_doctpl: { type: changes[change] } };
  // Reaches only the member who made the change, since nobody else is shown this member's
  // templates.
  tell(company, { type, by: by.vid, reaches: ({ vid }) => vid === by.vid, more });
}

/**
 * One set of fields for all four functions: renaming reads the new name from `name`, adding reads
 * it from `tpl_name`.
 */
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
    "disk/doctplmgr": memberEndpoint({ func: "number", vid: "id", corp_id: "id" }, ({ func }, member, language) =>
      byFunc(func, {
        [Func.kOpenTplList]: () => ({ tpl_open_item: templates.openedBy(member, language) }),
        [Func.kRecommendTplList]: () => ({
          tpl_word_item: templates.recommended(1, language),
          tpl_excel_item: templates.recommended(2, language),
          tpl_form_item: templates.recommended(3, language),
        }),
      }),
    ),

    "doc/tplmgr": memberEndpoint(managed, ({ func, tpl_id: id = "", name = "", ...record }, member, language) => {
      // Gives the template only if it belongs to the member. An unknown id, a built-in template,
      // the company's and a colleague's all end in the same refusal. It is a function because
      // listing and adding name no template to look up.
      const ownOne = (): Template => {
        const template = templates.find(id);
        if (template?.of !== member.vid) throw new Refusal(DriveResult.documentDeleted, "the member has no such template");
        return template;
      };
      // Here `order` is text, replacing the number from `describeTemplate`. `user_level` follows
      // the owner: 1 for built-in ones, 2 for the company's, 3 for a member's.
      const describe = (template: Template, at: number): Partial<DocTemplate> & object => ({
        ...describeTemplate(template, at, language),
        order: String(at + 1),
        cata_order: "1",
        user_level: template.of === undefined ? 1 : template.of === "company" ? 2 : 3,
      });
      return byFunc(func, {
        // An owner of type bigint is a member, so the first list leaves out everybody's own
        // templates, and the second has just those of the member who asks.
        1: () => ({
          tpl_info_all: templates.all.filter(({ of }) => typeof of !== "bigint").map(describe),
          tpl_info_custom: templates.all.filter(({ of }) => of === member.vid).map(describe),
        }),
        // `ownOne` throws before anything changes, so a notice goes out only after a renaming that
        // took place.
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
        // The text comes from the type and name, as for the built-in ones, whereas `keep` takes it
        // from an existing document. Without a type it is 1.
        4: () => {
          const tpl_id = `tpl_${company.newId()}`;
          const { type = 1, tpl_name = "", cata = "" } = record;
          templates.add({ tpl_id, type, tpl_name, cata, text: textOf(type, tpl_name), of: member.vid });
          tellTemplate(world, member, "added");
          return { tpl_id };
        },
      });
    }),
  };
}
