export type RestManagerCalls = {
  /** Scheme, host and port of the drive server; empty when the host app has not told it. */
  "RestManager.getAdminServerConfigBashUrl": () => Promise<string>;
};

export const restManagerCallable: Readonly<Record<keyof RestManagerCalls, true>> = {
  "RestManager.getAdminServerConfigBashUrl": true,
};
