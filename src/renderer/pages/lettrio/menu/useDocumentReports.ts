/*
 * Sends usage reports in two shapes, one for pins and one for the list, each with the company of
 * the moment; callers get nothing back to wait for.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isAllLettrioDoc, isAllLettrioExcel } from "@/renderer/items/fileItemRules";
import { usePlatform } from "@/renderer/platform/platform";

/** Tells what members do with the documents of a list. */
export function useDocumentReports() {
  const { Api, Logic } = usePlatform();
  return {
    // With an empty doc_id the file's id is sent instead.
    reportOfPins: (itemname: string, { doc_id, id }: UIFileItem): void =>
      void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid, DocID: doc_id || id }, { biz: "lettrio" }),
    reportOfList: (itemname: string, file: UIFileItem, extra1 = ""): void => {
      // Neither a document nor a sheet, such as a form, leaves the channel empty.
      const channel1 = isAllLettrioDoc(file) ? "w" : isAllLettrioExcel(file) ? "e" : "";
      const place = { corpid: Logic.getCorpInfo().corpid, itemid: file.doc_id, channel1, channel2: "list" };
      void Api.oss({ itemname, ...place, extra1, extra2: "", extra3: "" }, { biz: "new_report" });
    },
  };
}
