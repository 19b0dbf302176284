/*
 * Answers what the document pages ask of the service. `findRequest` picks a handler by name: some
 * need only the member, while the others first go through `findDocument`, which adds the entry and
 * the member's right or throws a `Refusal`. Bodies of a POST arrive as unparsed JSON in `sent`,
 * and each handler that needs one parses it itself. Text saved from a page goes through
 * `editDocument`, which makes the change, stamps every place that holds the document and then
 * tells the other members.
 */
import { NotifyType } from "@/common/wire/notices";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { isList, Refusal, type Member } from "../company/company";
import { tell } from "../company/news";
import { nowS, type Entry } from "../company/space";
import { readIn, written, type Language } from "../languages";
import type { World } from "../world";
import { findDocument } from "./findDocument";
import type { Splice } from "./splices";

type Asked = {
  readonly world: World;
  readonly member: Member;
  readonly query: URLSearchParams;
  /** JSON of a POST. */
  readonly sent: string;
  readonly language: Language;
};
/**
 * `right` is what the member may do with the document in all, whereas `entry` is just the one
 * place that `findDocument` has chosen, so handlers judge by `right`.
 */
type AskedOfDocument = Asked & { readonly entry: Entry; readonly right: number };

const mayEdit = (right: number): boolean => right === AuthType.kEdit || right === AuthType.kManage;

const newForm = written("无标题收集表\n姓名", "無標題表單\n姓名", "Untitled form\nName");

/** A form is its title and then a question a line. */
function describeForm(text: string): object {
  // "Trip\nName\nAge" gives the title "Trip" and the questions "Name" and "Age". An empty text
  // still splits into one empty piece, so it gives an empty title and no questions.
  const [title = "", ...questions] = text.split("\n");
  return { title, questions };
}

/** Each names its document by `docid`. */
const ofDocuments: Readonly<Record<string, (asked: AskedOfDocument) => object>> = {
  "scrivo/getcontent": ({ world, member, entry, right, query }) => {
    const { docId, name, creator } = entry.facts;
    // Only the presence of `isPreload` counts, not its value. Without it the read also enters the
    // document in the member's list of opened ones.
    if (!query.has("isPreload")) world.files.list(member, SpaceType.spaceDocOpen, entry);
    const { text, revision } = world.company.texts.read(docId);
    const attributed = { bytes_text: text, bytes_name: name, bytes_subid: "", bytes_attribs: "", bytes_apool: "" };
    const content = {
      msg_atext: [attributed],
      uint32_baseRev: revision,
      uint32_sheetPosLen: 0,
      bytes_meta: JSON.stringify({ dataRoot: { tabheader: [{ name: "工作表1" }] } }),
    };
    const isHostile = world.hostileDocuments.has(docId);
    return { sdk_rsp: content, may_edit: mayEdit(right), author_vid: String(creator), is_hostile: isHostile };
  },

  "scrivo/getinfo": ({ world, entry, right }) => ({
    doc_id: entry.facts.docId,
    name: entry.facts.name,
    author_vid: String(entry.facts.creator),
    author_name: world.company.nameOf(entry.facts.creator),
    may_edit: mayEdit(right),
  }),

  "scrivo/save": ({ world, member, entry: { facts }, right, sent }) => {
    // The page learns from `may_edit` whether to allow typing, but the right is checked again
    // here, before anything is parsed or written.
    if (!mayEdit(right)) throw new Refusal(DriveResult.notAllowed, "the member may only read");
    const { revision, id, splice } = JSON.parse(sent) as {
      readonly revision: number;
      readonly id: string;
      readonly splice: Splice;
    };
    // A page that got no answer sends the same `id` again, so the id has to reach `change`
    // unaltered. What `change` returns is the answer, and the page takes it as its new base.
    return editDocument(world, member, facts.docId, () => world.company.texts.change(facts.docId, revision, id, splice));
  },

  "scrivo/savetemplate": ({ world, member, entry: { facts } }) => ({
    tpl_id: world.templates.keep(world, member, facts.name, facts.docId),
  }),

  "formcol/questions": ({ world: { company }, member, entry: { facts } }) => {
    const answers = company.texts
      .answersTo(facts.docId)
      .map(({ vid, answers }) => ({ name: company.nameOf(BigInt(vid)), answers }));
    // Spreading `false` adds nothing, so anyone but the creator gets a reply without an `answers`
    // field.
    return { ...describeForm(company.texts.read(facts.docId).text), ...(facts.creator === member.vid && { answers }) };
  },

  "formcol/answer": ({ world, member, entry, sent }) => {
    const { answers } = JSON.parse(sent) as { readonly answers: readonly string[] };
    // The vid is stored as a string; `formcol/questions` turns it back into a bigint to find the
    // name.
    world.company.texts.answer(entry.facts.docId, { vid: String(member.vid), answers });
    return {};
  },
};

const ofMembers: Readonly<Record<string, (asked: Asked) => object>> = {
  "formcol/template": ({ world, query, language }) =>
    describeForm(readIn(language, world.templates.find(query.get("tpl_id") ?? "")?.text ?? newForm)),

  "formcol/create": ({ world, member, sent }) => {
    const form = JSON.parse(sent) as {
      readonly extra_data: string;
      readonly title: string;
      readonly questions: readonly string[];
    };
    // `extra_data` is JSON within JSON, and an empty string counts as no wishes. With only
    // `space_id` "s1" the target is space "s1" and folder "s1", its root; with neither, it is the
    // member's own space.
    const { space_id: space, father_id: folder } = JSON.parse(form.extra_data || "{}") as Readonly<Record<string, string>>;
    const spaceId = space || world.company.ownSpace(member, SpaceType.spaceDocCreate).id;
    const target = { spaceId, folderId: folder || spaceId };
    const { facts } = world.files.create(member, target, form.title, EntryType.kEntryCollectTable);
    // Title first, then a question a line: the layout that `describeForm` takes apart again.
    world.company.texts.write(facts.docId, [form.title, ...form.questions].join("\n"));
    return { form_id: facts.docId };
  },
};

/** What the pages of documents ask, by the address below the service's own; nothing for others. */
export function findRequest(name: string): ((asked: Asked) => object) | undefined {
  // `Object.hasOwn` keeps a name such as "constructor" from finding something inherited.
  if (Object.hasOwn(ofMembers, name)) return ofMembers[name];
  const answer = Object.hasOwn(ofDocuments, name) ? ofDocuments[name] : undefined;
  return (
    answer &&
    ((asked) => answer({ ...asked, ...findDocument(asked.world.company, asked.member, asked.query.get("docid") ?? "") }))
  );
}

/** The others who have it in their lists hear of it. */
export function editDocument<T>({ company }: World, by: Member, docId: string, change: () => T): T {
  // The change comes first: if it throws, no place is stamped and nobody is told.
  const changed = change();
  const others = new Set<bigint>();
  for (const holder of company.holdersOf(docId)) {
    Object.assign(holder.facts, { editor: by.vid, changedAtS: nowS() });
    holder.space.touch(holder);
    // Every place is stamped and touched, but only the owners of lists are told, and never the one
    // who made the change. The set keeps a member once, and bigints in it compare by value.
    if (isList(holder.space) && holder.space.creator !== by.vid) others.add(holder.space.creator);
  }
  const reaches = ({ vid }: Member): boolean => others.has(vid);
  tell(company, { notifyType: NotifyType.documents, type: 0, by: by.vid, reaches, more: { doc_id: docId } });
  return changed;
}
