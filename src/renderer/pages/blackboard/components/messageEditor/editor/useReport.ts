/*
 * Turns what members do into calls of the platform's Api, adding their corpid to each report;
 * `void` drops the promises, so callers wait for neither kind of call.
 */
import { usePlatform } from "@/renderer/platform/platform";

type Item = { readonly itemname: string; readonly itemid: string } & Partial<
  Readonly<Record<"channel1" | "channel2" | "extra1" | "extra2", string>>
>;

/** What members do with the editor. */
export function useReport() {
  const { Api, Logic } = usePlatform();
  return {
    report: (item: Item): void => void Api.oss({ corpid: Logic.getCorpInfo().corpid, ...item }, { biz: "new_report" }),
    monitor: (sublogid: number): void => void Api.moniter({ sublogid }, { biz: "blackboard_IDKey" }),
  };
}
