export type StatusManagerCalls = {
  /** Pages pass on what the browser says of the network. */
  "StatusManager.updateOnlineStatus": (onLine: boolean) => void;
  /** Nothing before the first report. */
  "StatusManager.getOnLine": () => boolean | undefined;
};

export const statusManagerCallable: Readonly<Record<keyof StatusManagerCalls, true>> = {
  "StatusManager.updateOnlineStatus": true,
  "StatusManager.getOnLine": true,
};
