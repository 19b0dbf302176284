import { Call } from "@/common/contract/call";

export const StatusManager = {
  /** Pages pass on what the browser says of the network. */
  updateOnlineStatus: new Call<(onLine: boolean) => void>(),
  /** Nothing before the first report. */
  getOnLine: new Call<() => boolean | undefined>(),
  /** The server's notices come again after a break. Nobody tells what has changed meanwhile. */
  noticesResumed: new Call<() => void>(),
};
