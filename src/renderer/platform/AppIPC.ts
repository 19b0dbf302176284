import { pageChannels } from "@/common/constants/pageChannels";
import type { PageBridge } from "@/common/contract/pageBridge";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";

export type AppIPC = ReturnType<typeof createAppIPC>;

type RequestOptions = {
  readonly timeout?: number;
  readonly retryNum?: number;
  /** Nobody waits for an answer when false. */
  readonly needCallback?: boolean;
  readonly slient?: boolean;
};

const logger = new Logger("renderer/platform/shell/AppIPC");

/** Halyx as pages reach it, by way of the shell. */
export const createAppIPC = (bridge: PageBridge, getGlobal: GetGlobal) => ({
  /**
   * Names are like "halyx/searchContacts"; the time limit is in milliseconds. Who calls says what comes back: with `slient` the
   * whole reply.
   */
  request: async <Answer extends object = object>(
    name: `halyx/${string}`,
    data: object = {},
    options: RequestOptions = {},
  ): Promise<Answer> => {
    logger.info("request option=", options);
    try {
      return (await bridge.invoke(pageChannels.nimbra_message, name, data, options)) as Answer;
    } catch (error) {
      logger.error("request error", name, error);
      throw error;
    }
  },

  /** "on" hears the messages of that name, "off" ends it for the same handler. */
  message: (mode: "on" | "off", name: string, handler: (record: object) => void): Promise<void> =>
    getGlobal("mainProcessModule").appConnectionManager.appIpcMessage(mode, name, handler),
});
