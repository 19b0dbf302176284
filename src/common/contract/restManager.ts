import { Call } from "@/common/contract/call";

/** Where the company's drive server is. The texts are empty while the host app has not told it. */
export type AdminServerAddress = {
  /** Scheme, host and port. */
  readonly url: string;
  readonly host: string;
  /** The file of the company's own certificate authority; empty when there is none. */
  readonly cacertPath: string;
};

export const RestManager = {
  /** Scheme, host and port of the drive server. */
  getAdminServerConfigBashUrl: new Call<() => Promise<string>>(),
  getAdminServerConfigExport: new Call<() => Promise<AdminServerAddress>>(),
};
