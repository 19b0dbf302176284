import { usePlatform } from "@/renderer/platform/platform";

/** Tells the maker what is used in the address book. */
export function useContactReports() {
  const { Api, Logic } = usePlatform();
  return (itemname: string, biz = "contact"): void => void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid }, { biz });
}
