import { shallowRef, type ShallowRef } from "vue";
import { findInDirectory } from "@/renderer/members/findPeople";
import type { Platform } from "@/renderer/platform/platform";

export type FoundContact = { readonly vid: string; readonly name: string; readonly corpName?: string };
type Bots = { readonly robotIdList: ReadonlyArray<{ readonly id: string }>; readonly blackboardId: string };

export type HostRoad = Pick<Platform, "AppIPC" | "Api" | "Logic" | "invoke" | "standAlone">;
export type HostUtils = ReturnType<typeof createHostUtils>;

/** Without Halyx nobody shows a member's profile, and names lead nowhere. */
function followMode(standAlone: HostRoad["standAlone"]): Readonly<ShallowRef<boolean>> {
  const isAlone = shallowRef(false);
  standAlone.checkIsStandalongLogin().then(
    (answer) => (isAlone.value = answer),
    () => {}, // logged there
  );
  return isAlone;
}

/** What Halyx does for the boards. */
export const createHostUtils = ({ AppIPC, Api, Logic, invoke, standAlone }: HostRoad) => ({
  isAlone: followMode(standAlone),
  /** Without Halyx in the company's directory. An empty keyword finds those whom the member was last in touch with. */
  async searchContacts({ keyword }: { readonly keyword: string }): Promise<{ readonly persons?: readonly FoundContact[] }> {
    if (!(await standAlone.checkIsStandalongLogin())) return AppIPC.request("halyx/searchContacts", { keyword });
    return { persons: await findInDirectory(invoke, keyword) };
  },
  /** `operateType` 1: the member picks bots; 2: these are all that the board has now. */
  addRobot: (options: { readonly vids: readonly string[]; readonly blackboardId: string; readonly operateType: 1 | 2 }) =>
    AppIPC.request<Partial<Bots>>("halyx/addRobot", options),
  forwardBlackboard: (board: Readonly<Record<"bbName" | "bbIconUrl" | "bbDesc" | "bbId" | "bbCreator", string>>) =>
    AppIPC.request("halyx/forwardBlackboard", board),
  viewProfile: (vid: string, at?: { readonly screenX: number; readonly screenY: number }) =>
    Api.viewProfile(vid, at && { positionX: at.screenX, positionY: at.screenY }),
  /** Without Halyx in the browser. */
  async openPageInHalyx(url: string): Promise<void> {
    if (await standAlone.checkIsStandalongLogin()) await Logic.openUnseen(url, url);
    else await AppIPC.request("halyx/openPage", { url });
  },
  monitor: (name: string, pid: number): void => void AppIPC.request("halyx/monitor", { name, pid }).catch(() => {}), // logged there
  /** `type` 1: the member has entered the board, 2: has left it. */
  monitorBlackboard: (visit: { readonly bbId: string; readonly type: 1 | 2 }): void =>
    void AppIPC.request("halyx/monitorBlackboard", visit).catch(() => {}), // logged there
});
