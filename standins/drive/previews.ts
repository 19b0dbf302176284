import { OperationCodes as codes } from "@/common/wire/spaces";
import type { World } from "../world";
import { memberEndpoint, type Endpoints } from "./endpoint";
import { escapeMarkup } from "./pages";

const previewFields = {
  func: "number",
  from: "number",
  vid: "id",
  corp_id: "id",
  force: "flag",
  engine: "number",
  file_id: "text",
  store_id: "text",
  share_code: "text",
  password: "text",
  thumbnail: "flag",
} as const;
const { from, vid, corp_id, file_id, store_id, share_code } = previewFields;

const rendered = /\.(?:docx?|xlsx?|pptx?|pdf|txt|md|csv)$/i;

/** Files as pages. `disk/preview` answers the page as `data`, which is empty for what has none. */
export function previewEndpoints({ company }: World): Endpoints {
  return {
    "disk/preview": memberEndpoint(previewFields, ({ file_id: id = "", store_id: storeId = "" }, member) => {
      const entry = company.entryFor(member, id, codes.kOperation_SpaceFilePreview);
      const version = entry.findVersion(storeId);
      if (!version || !rendered.test(entry.facts.name)) return { data: "" };
      const title = escapeMarkup(entry.facts.name);
      return { data: `<!doctype html><meta charset="utf-8"><title>${title}</title><h1>${title}</h1><p>${version.storeId}</p>` };
    }),
    "disk/convert": memberEndpoint({ from, vid, corp_id, file_id, store_id, share_code }, ({ file_id: id = "" }, member) => {
      company.entryFor(member, id, codes.kOperation_SpaceFilePreview);
      return {};
    }),
  };
}
