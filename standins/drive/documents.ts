/*
 * Answers requests for a file's preview and conversion, and for collection forms. Preview and
 * conversion both pass through `fileOf`, which finds the entry for the member and checks the
 * content asked for, before anything about the file is returned. The form requests look through
 * the company's entries and keep to those that the member sees.
 */
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes } from "@/common/wire/spaces";
import { Refusal, type Member } from "../company/company";
import type { Entry } from "../company/space";
import type { World } from "../world";
import { memberEndpoint, type Endpoints } from "./endpoint";
import { escapeMarkup } from "./pages";
import { documentUrlOf } from "./records";

const convertFields = {
  from: "number",
  vid: "id",
  corp_id: "id",
  file_id: "text",
  store_id: "text",
  share_code: "text",
} as const;

/**
 * Takes in the fields of a conversion, so both requests name a file by the same `file_id` and
 * `store_id`.
 */
const previewFields = {
  ...convertFields,
  func: "number",
  force: "flag",
  engine: "number",
  password: "text",
  thumbnail: "flag",
} as const;

const formFields = { vid: "id", corp_id: "id", start: "number", limit: "number" } as const;
const pushFields = { vid: "id", corp_id: "id", func: "number", form_id: "text", hx_roomid: "text", ticket: "text" } as const;

/** Previews of files and the list of collection forms. */
export function documentEndpoints(world: World): Endpoints {
  const { company } = world;
  // Looks the entry up under the preview operation, then demands that `storeId` is the content it
  // holds now. A right file id with another content's id is refused like a missing file.
  const fileOf = (member: Member, id: string, storeId: string): Entry => {
    const entry = company.entryFor(member, id, codes.kOperation_SpaceFilePreview);
    if (entry.facts.storeId !== storeId) throw new Refusal(DriveResult.noSuchFile, "the file has no such content");
    return entry;
  };

  return {
    "disk/preview": memberEndpoint(previewFields, ({ file_id: id = "", store_id: storeId = "" }, member) => {
      // Escaped once here, because the name goes into both the title and the heading.
      const name = escapeMarkup(fileOf(member, id, storeId).facts.name);
      return { data: `<!doctype html><meta charset="utf-8"><title>${name}</title><h1>${name}</h1>` };
    }),

    "disk/convert": memberEndpoint(convertFields, ({ file_id: id = "", store_id: storeId = "" }, member) => {
      // Called only for its refusals: once it returns, `storeId` is known to be the entry's own
      // content.
      fileOf(member, id, storeId);
      // The code is asked for by store id alone, so neither the member nor the entry plays a part
      // in which code is requested.
      return { key: company.codeOf(`preview, ${storeId}`), url: `${world.origin}/storage/${storeId}` };
    }),

    "formcol/smartcollect_detail_list": memberEndpoint(formFields, ({ start = 0, limit = 0 }, member) => {
      const isForm = (entry: Entry): boolean => entry.facts.kind === EntryType.kEntryCollectTable && company.sees(member, entry);
      // Entries that share a document id fall together, and paging below counts forms rather than
      // entries.
      const forms = new Map(company.findEntries(isForm).map((entry) => [entry.facts.docId, entry]));
      return {
        form_items: [...forms.values()].slice(start, limit ? start + limit : undefined).map((entry) => ({
          form_id: entry.facts.docId,
          title: entry.facts.name,
          url: documentUrlOf(world, entry),
          create_vid: entry.facts.creator,
          ctime: entry.facts.createdAtS,
        })),
      };
    }),

    "formcol/smartcollect_push": memberEndpoint(pushFields, ({ form_id: id = "" }, member) => {
      // One visible entry is enough. With no entries at all `some` is false, so an absent form and
      // a hidden one get the same refusal.
      if (!company.holdersOf(id).some((entry) => company.sees(member, entry)))
        throw new Refusal(DriveResult.documentDeleted, "no such form for this member");
      return { doc_top_info: [] };
    }),
  };
}
