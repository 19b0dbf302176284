/*
 * Sends a record of a page view through `Api.oss` and doesn't wait for the answer; the place is
 * asked for at each call.
 */
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { usePlatform } from "@/renderer/platform/platform";

/** Counts the views of the drive's pages, by kind. */
export function usePageExposure() {
  const { Api } = usePlatform();
  const { place } = useFileReports();
  return {
    reportPageExposure({ keyword = "" }: { readonly keyword?: string } = {}): void {
      const at = place();
      // The keyword goes along for searches alone; elsewhere `extra3` is empty.
      const record = { itemname: "n_drive_view", ...at, extra3: at.channel1 === "search" ? keyword : "" };
      void Api.oss(record, { biz: "new_report" });
    },
  };
}
