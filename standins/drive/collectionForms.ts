/*
 * Lists the collection forms that a member may see and answers a push for one of them. Both
 * requests go through the company's entries and test each with `company.sees`, so a form hidden
 * from the member is missing from the list and refused on a push.
 */
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Refusal } from "../company/company";
import type { Entry } from "../company/space";
import type { World } from "../world";
import { memberEndpoint, type Endpoints } from "./endpoint";
import { documentUrlOf } from "./records";

const formFields = { vid: "id", corp_id: "id", start: "number", limit: "number" } as const;
const pushFields = { vid: "id", corp_id: "id", func: "number", form_id: "text", hx_roomid: "text", ticket: "text" } as const;

/** Collection forms. */
export function collectionFormEndpoints(world: World): Endpoints {
  const { company } = world;
  return {
    "formcol/smartcollect_detail_list": memberEndpoint(formFields, ({ start = 0, limit = 0 }, member) => {
      const isForm = (entry: Entry): boolean => entry.facts.kind === EntryType.kEntryCollectTable && company.sees(member, entry);
      // Keyed by document id, so a form that lies in several entries is listed once: at the place
      // of its first entry, with the facts of its last.
      const forms = new Map(company.findEntries(isForm).map((entry) => [entry.facts.docId, entry]));
      // A limit of 0 means no limit. With `start` 20 and `limit` 10 the slice is 20 to 30; with
      // `limit` 0 it runs from 20 to the end.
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
      if (!company.holdersOf(id).some((entry) => company.sees(member, entry)))
        throw new Refusal(DriveResult.documentDeleted, "no such form for this member");
      return { doc_top_info: [] };
    }),
  };
}
