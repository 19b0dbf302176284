import { Call } from "@/common/contract/call";

/** What only Halyx knows, asked by way of the shell. */
export const NimbraPipeIpc = {
  /** How downloaded files are enciphered: 1 is SM4, all else AES-128-CBC. Fails when Halyx doesn't say. */
  getEncryptMode: new Call<() => Promise<{ readonly cryptType: number }>>(),
  /** Fails when Halyx doesn't say. */
  downloadPath: new Call<() => Promise<object>>(),
  /** What the company calls the program's faces. */
  customName: new Call<() => Promise<{ readonly nimbraName: string; readonly lettrioName: string }>>(),
};
