/*
 * Creates folders, online documents, uploads and documents from templates. `disk/filecreate`
 * chooses by `func`: folders and documents are made in one call, while an upload is registered in
 * one and reported in another, with the request's fields handed on whole. A template request looks
 * up the template, creates an entry of the matching kind and then fills in its text. Created
 * entries are answered with their description and path.
 */
import { Vldiskfilecomm_EntryType as EntryType, Vorlix_FileCreateFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Refusal } from "../company/company";
import { readIn, written } from "../languages";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { describeFile, nameOf, pathOf } from "./records";
import { templateKinds } from "./templates";
import { registerUpload, reportUpload } from "./uploads";

export const createFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  space_id: "text",
  father_id: "text",
  name: "text",
  timestamp: "number",
  tpl_id: "text",
  size: "text",
  sha: "text",
  md5: "text",
  encry_size: "text",
  encry_key: "text",
  store_id: "text",
  file_id: "text",
  from_lettrio: "flag",
  batch_upload: "flag",
  update: "flag",
  update_file_id: "text",
  update_store_id: "text",
  update_conflict_bg: "flag",
} as const;

const templateFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  father_id: "text",
  space_id: "text",
  name: "text",
  timestamp: "number",
  doc_id: "text",
} as const;

const untitled = written("无标题", "無標題", "Untitled");

/** New folders, online documents and uploads. A document without a name gets one. */
export function createEndpoints(world: World): Endpoints {
  return {
    "disk/filecreate": memberEndpoint(createFields, (fields, member, language) => {
      const { space_id: spaceId = "", father_id: folderId = "", name = "" } = fields;
      // Gives back a function rather than an entry, because the table below is built on every
      // request, and building it must not create anything.
      const make = (kind: number) => (): object => {
        // With `||` an empty name counts as none, so both get the untitled name in the request's
        // language.
        const entry = world.files.create(member, { spaceId, folderId }, name || untitled[language], kind);
        return { new_file_2: describeFile(world, member, entry), doc_path: pathOf(entry).map(nameOf).join("/") };
      };
      return byFunc(fields.func, {
        [Func.kNewCreateDir]: make(EntryType.kEntryDir),
        [Func.kCreateWordV2]: make(EntryType.kEntryWordV2),
        [Func.kCreateExcelV2]: make(EntryType.kEntryExcelV2),
        [Func.kNewCreateFile]: () => registerUpload(world, member, fields),
        [Func.kNewUploadResult]: () => reportUpload(world, member, fields),
      });
    }),

    "doc/create_doc_by_doctpl": memberEndpoint(templateFields, (fields, member, language) => {
      const template = world.templates.find(fields.doc_id ?? "");
      if (!template) throw new Refusal(DriveResult.documentDeleted, "no such template");
      const { space_id: spaceId = "", father_id: folderId = "", name } = fields;
      // The cast hides a missing kind from the compiler, so a new template type needs its own
      // entry in `templateKinds`.
      const kind = templateKinds[template.type] as number;
      // Noted before the branch for forms, so that opening a form template counts as a use too.
      world.templates.noteUse(member, template);
      if (kind === EntryType.kEntryCollectTable) return {}; // the form's own page makes it
      // An empty or missing name falls back to the template's own, read in the request's language.
      const entry = world.files.create(member, { spaceId, folderId }, name || readIn(language, template.tpl_name), kind);
      // The text is kept under the document id, which is known only once the entry exists, so this
      // has to follow the creation.
      world.company.texts.write(entry.facts.docId, readIn(language, template.text));
      return { item: describeFile(world, member, entry), doc_path: pathOf(entry).map(nameOf).join("/") };
    }),
  };
}
