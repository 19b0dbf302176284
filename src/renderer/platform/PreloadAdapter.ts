import { inject, type InjectionKey } from "vue";
import type { CorpSetting } from "@/common/contract/corpManager";
import { lumiq } from "@/common/lumiq";
import { Logger } from "@/renderer/platform/Logger";
import type { Platform } from "@/renderer/platform/platform";

/** What components call that also run inside pages for online documents, where another form of it stands in. */
export type PreloadAdapter = ReturnType<typeof createPreloadAdapter>;

const logger = new Logger("renderer/PreloadAdapter");

/** The form for our own pages. */
export const createPreloadAdapter = ({ Api, AppIPC, Logic }: Platform) => ({
  getLogger: () => logger,
  logInfo: async (...details: readonly unknown[]): Promise<void> => logger.info(...details),
  logError: async (...details: readonly unknown[]): Promise<void> => logger.error(...details),
  oss: Api.oss,
  lumiqOnEvent: (...event: Parameters<typeof lumiq.onEvent>): void => lumiq.onEvent(...event),

  appIpcRequest: AppIPC.request,
  isSupportContactByHalyx: Api.isSupportContactByHalyx,
  isSelectContactSupportDisabledUserIds: Api.isSelectContactSupportDisabledUserIds,
  getDepartments: Api.getDepartments,
  getUsers: Api.getUsers,
  getMemberInfoList: Api.getMemberInfoList,
  asyncGetCorpInfo: Logic.asyncGetCorpInfo,
  getAdminLoginToken: Api.getAdminLoginToken,
  getFileAuthSetting: Api.getFileAuthSetting,
  setFileAuth: Api.setFileAuth,
  /** What is stored, or what the server says. */
  getCorpSetting: (isLocal: boolean): Promise<CorpSetting | Record<string, never> | undefined> =>
    new Promise((resolve, reject) => {
      // The server's answer comes without a mark.
      Api.getCorpSetting((setting, isStored) => {
        if ((isStored ?? false) === isLocal) resolve(setting);
      }).catch(reject);
    }),

  isWindows: Logic.isWindows,
  openExternalBrowser: Logic.openExternalBrowser,
  sendMessageToMainWindow: Logic.sendMessageToMainWindow,
  /** On the screen. Only the window's middle has a name. */
  getPointXY: (point = "windowCenter") => (point === "windowCenter" ? getWindowCenterXY() : { positionX: 0, positionY: 0 }),
  getWindowCenterXY,
});

function getWindowCenterXY(): { readonly positionX: number; readonly positionY: number } {
  const { screenX, screenY, outerWidth, outerHeight } = window;
  return { positionX: Math.trunc(screenX + outerWidth / 2), positionY: Math.trunc(screenY + outerHeight / 2) };
}

export const preloadAdapterKey: InjectionKey<PreloadAdapter> = Symbol("preloadAdapter");

export function usePreloadAdapter(): PreloadAdapter {
  const adapter = inject(preloadAdapterKey);
  if (!adapter) throw new Error("the page was started without its adapter");
  return adapter;
}
