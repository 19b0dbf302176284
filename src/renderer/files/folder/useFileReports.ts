/*
 * Sends usage records on operations, opened files, and new or shared online documents. Most of
 * them carry a place, worked out from the current space and the route at the moment of the report,
 * so a report must be made before the member is led elsewhere. No caller waits for the sending or
 * learns how it went.
 */
import { inject } from "vue";
import { routeLocationKey } from "vue-router";
import type { UsageRecord } from "@/common/contract/reports";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import { isWordDocType } from "@/renderer/items/entryTypes";
import { isLettrio, isLettrioLink } from "@/renderer/items/fileItemRules";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type Document = Pick<UIFileItem, "type" | "doc_id">;

/** Tells which of the drive's pages members work in, and with what. */
export function useFileReports() {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const route = inject(routeLocationKey, undefined); // only the main window has places of its own

  // The member's own space goes before the route: a search made while it is the current space
  // counts as "mine". A window without a route ends at "shared", unless that space is current.
  function channel(): "mine" | "recent" | "search" | "shared" {
    if (store.getters.folder_curSpace.type === SpaceType.spaceSelf) return "mine";
    return route?.name === "recent" || route?.name === "search" ? route.name : "shared";
  }
  const place = (): Pick<UsageRecord, "corpid" | "channel1" | "extra2"> => {
    const channel1 = channel();
    // Only "shared" needs the space's id; the other channels send an empty one.
    const extra2 = channel1 === "shared" ? store.state.folder.curSpaceId : "";
    return { corpid: Logic.getCorpInfo().corpid, channel1, extra2 };
  };

  /** Of online documents. */
  function reportNewLettrioStatistics({ type, doc_id: itemid }: Document, itemname: string): void {
    // These keys and those of `place` do not overlap, so neither spread overwrites the other.
    const kind = { extra1: isWordDocType(type) ? "w" : "e", extra3: isLettrioLink({ type }) ? "2" : "1" };
    void Api.oss({ itemname, ...place(), itemid, channel2: "", ...kind }, { biz: "new_report" });
  }

  return {
    place,
    /** Of one of the member's operations on files. */
    reportOperation: (name: string): void =>
      void Api.oss({ itemname: `file_operate_${name}`, CropID: Logic.getCorpInfo().corpid }, { biz: "file" }),
    reportOpenStatistics: (file: Document, itemname: string): void => {
      const channel2 = isLettrio(file) ? "lettrio" : "file";
      void Api.oss({ itemname, ...place(), itemid: file.doc_id, channel2, extra1: "", extra3: "" }, { biz: "new_report" });
    },
    reportNewLettrioStatistics,
    // A copy made in "Drive" is counted with its place, like other events of online documents.
    // From any other source it goes out under another `biz`, without a place and with the
    // document's id as `DocID`.
    reportcopyLettrioLink: (file: Document, source: string): void => {
      if (source === "Drive") return reportNewLettrioStatistics(file, "n_copy_link");
      const record = { itemname: "lettrio_ops_copy_link/list", CropID: Logic.getCorpInfo().corpid, DocID: file.doc_id };
      void Api.oss(record, { biz: "lettrio" });
    },
  };
}
