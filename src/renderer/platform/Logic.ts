import type { PageBridge } from "@/common/contract/pageBridge";
import type { Language } from "@/common/contract/shellModules";
import type { GetGlobal } from "@/renderer/platform/getGlobal";

export type Logic = ReturnType<typeof createLogic>;

/** The shell as pages see it. It keeps no state: each read asks anew. */
export function createLogic(bridge: PageBridge, getGlobal: GetGlobal) {
  const shell = () => getGlobal("mainProcessModule");
  const isWindows = (): boolean => bridge.facts.platformBranch === "win";
  return {
    isWindows,
    isCurrentWindowMax: (): boolean => (isWindows() ? bridge.ownWindow.isMaximized : bridge.ownWindow.isFullScreen),
    closeWindow: (): Promise<void> => shell().CommonWindowController.invoke("closeWindow"),
    maxWindow: (): Promise<void> => shell().CommonWindowController.invoke("maxWindow"),
    minWindow: (): Promise<void> => shell().CommonWindowController.invoke("minWindow"),
    /** At once, as the shell has it. */
    getCorpInfo: (): { readonly corpid: string; readonly vid: string } => {
      const { corpId, vid } = shell().loginAccount;
      return { corpid: corpId, vid };
    },
    getVlSkey: (): string => shell().loginAccount.vlSkey,
    halyx_getHalyxLangConfig: (): Promise<Language> => shell().appConnectionManager.halyx_getHalyxLangConfig(),
  };
}
