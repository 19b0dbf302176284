/** What only Halyx knows, asked by way of the shell. */
export type NimbraPipeIpcCalls = {
  /** How downloaded files are enciphered: 1 is SM4, all else AES-128-CBC. Fails when Halyx doesn't say. */
  "NimbraPipeIpc.getEncryptMode": () => Promise<{ readonly cryptType: number }>;
  /** Fails when Halyx doesn't say. */
  "NimbraPipeIpc.downloadPath": () => Promise<object>;
  /** What the company calls the program's faces. */
  "NimbraPipeIpc.customName": () => Promise<{ readonly nimbraName: string; readonly lettrioName: string }>;
};

export const nimbraPipeIpcCallable: Readonly<Record<keyof NimbraPipeIpcCalls, true>> = {
  "NimbraPipeIpc.getEncryptMode": true,
  "NimbraPipeIpc.downloadPath": true,
  "NimbraPipeIpc.customName": true,
};
