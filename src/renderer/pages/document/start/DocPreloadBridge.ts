import type { HostChannel } from "@/renderer/pages/document/start/HostChannel";
import { isFailure } from "@/renderer/pages/document/start/messages";
import { placeContent } from "@/renderer/pages/document/start/placeContent";
import { readSettings } from "@/renderer/pages/document/start/programBridges";
import { watchFrames } from "@/renderer/pages/document/start/watchFrames";

const ignore = (): void => {};

/** What documents ask of the program that holds them. Their pages call it by these names. */
export function createDocPreloadBridge(channel: HostChannel) {
  const request = (method: string, ...args: unknown[]): Promise<unknown> => channel.invoke(method, ...args);
  const tell = (method: string, ...args: unknown[]): void => void request(method, ...args).catch(ignore); // logged there
  return {
    supportInvokeNativeLevelDB: true,
    request,
    async docLogin(onSuccess: (session: unknown) => void = ignore, onFailure: (error: unknown) => void = ignore): Promise<void> {
      console.log("docLogin");
      let session: unknown;
      try {
        session = await request("mainProcessModule.LettrioWindowController.setDocCookies");
      } catch (error) {
        console.log("docLogin error ", error);
        return onFailure(error);
      }
      onSuccess(session);
    },
    reportInitTime: (): void => tell("mainProcessModule.LettrioWindowController.reportLettrioInitTime"),
    notifyOnlineUsersLength: ignore,
    localLog: (...parts: unknown[]): void => tell("localLog", ...parts),
    hideLoading(): void {
      placeContent();
      tell("hideLoading", readSettings().authorVid);
      watchFrames((...parts) => tell("localLog", ...parts));
    },
    async invokeNativeLevelDB(operation: unknown, onAnswer: (answer: object) => void = ignore): Promise<void> {
      const answer = await request("LettrioLevelDB.handle", operation);
      onAnswer(isFailure(answer) ? { ...answer } : { result: answer });
    },
    getNativeNetworkOnline: () => request("StatusManager.getOnLine"),
    networkChange: (listener: (isOnline: boolean) => void): void => channel.on("network_change", listener),
    urlChange: (listener: (url: string) => void): void =>
      channel.on("url_change", ({ url }: { readonly url: string }) => listener(url)),
  };
}
