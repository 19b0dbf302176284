import type { TaskPerson } from "@/common/contract/taskRecords";
import { useContactPicker } from "@/renderer/members/useContactPicker";
import { usePlatform } from "@/renderer/platform/platform";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";

/** As Halyx gives its contacts. */
type Picked = {
  readonly selectedContacts?: ReadonlyArray<
    Pick<TaskPerson<string | number>, "vid" | "name"> & { readonly shortName?: string; readonly imageUrl?: string }
  >;
};
export type Assignee = TaskPerson & { readonly shortName?: string };

/** Asks for one colleague. Nobody is an answer, too. */
export function usePickAssignee(): () => Promise<Assignee | undefined> {
  const { AppIPC, standAlone } = usePlatform();
  const { getPointXY } = usePreloadAdapter();
  const pickContacts = useContactPicker();

  async function askDirectory(): Promise<Picked> {
    const chosen = await pickContacts({ title: "选择成员", knownIds: [], isDisableDepartment: true });
    return {
      selectedContacts: chosen.flatMap(({ userId, name, iconurl }) => (userId ? [{ vid: userId, name, imageUrl: iconurl }] : [])),
    };
  }

  return async function pickAssignee() {
    const { selectedContacts: [picked] = [] } = (await standAlone.checkIsStandalongLogin())
      ? await askDirectory()
      : await AppIPC.request<Picked>("halyx/selectContacts", {
          docId: "",
          showRecentConvs: false,
          showExternalUsers: false,
          maxSelectCount: 1,
          ...getPointXY(),
        });
    if (!picked) return undefined;
    const { vid, name, shortName, imageUrl = "" } = picked;
    return { vid: String(vid), name, image_url: imageUrl, ...(shortName && { shortName }) };
  };
}
