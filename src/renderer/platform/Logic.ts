import { pageChannels } from "@/common/constants/pageChannels";
import type { PageBridge } from "@/common/contract/pageBridge";
import type { InvokeClient } from "@/common/invoke";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { createAccountLogic } from "@/renderer/platform/logic/account";
import { createFileLogic } from "@/renderer/platform/logic/files";
import { createSystemLogic } from "@/renderer/platform/logic/system";
import { createWindowLogic } from "@/renderer/platform/logic/windows";

export type Logic = ReturnType<typeof createLogic>;

/** The shell as pages see it. It keeps no state: each read asks anew. */
export const createLogic = (bridge: PageBridge, getGlobal: GetGlobal, invoke: InvokeClient) => ({
  ...createAccountLogic(bridge, getGlobal, invoke),
  ...createWindowLogic(bridge, getGlobal),
  ...createFileLogic(bridge, getGlobal, invoke),
  ...createSystemLogic(getGlobal, invoke),
  /** Goes before an address of the drive server. */
  get serverBase(): string {
    return getGlobal("serverBase");
  },
  /** What the member answers to an offered version; `product` is the face that is renewed. */
  updates: {
    download: (product: string): void => bridge.send(pageChannels.autoUpdate, product),
    install: (product: string, version: string | undefined): void => bridge.send(pageChannels.updateNow, product, version),
    acceptHotUpdate: (product: string, version: string | undefined): void =>
      bridge.send(pageChannels.hotUpdateNotice, product, version),
    putOff: (): void => bridge.send(pageChannels.closeHotUpdate),
  },
  /** Boxes of the system's own look. */
  get Dialog() {
    return getGlobal("mainProcessModule").nativeDialog;
  },
});
