/** Where the company's drive server is. The texts are empty while the host app has not told it. */
export type AdminServerAddress = {
  /** Scheme, host and port. */
  readonly url: string;
  readonly host: string;
  /** The file of the company's own certificate authority; empty when there is none. */
  readonly cacertPath: string;
};

export type RestManagerCalls = {
  /** Scheme, host and port of the drive server. */
  "RestManager.getAdminServerConfigBashUrl": () => Promise<string>;
  "RestManager.getAdminServerConfigExport": () => Promise<AdminServerAddress>;
};

export const restManagerCallable: Readonly<Record<keyof RestManagerCalls, true>> = {
  "RestManager.getAdminServerConfigBashUrl": true,
  "RestManager.getAdminServerConfigExport": true,
};
