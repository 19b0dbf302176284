/** Tells the server which files colleagues can get from this machine. */
export type PeerAddresses = {
  readonly reportAddr: (report: { readonly func: number; readonly fileId: readonly string[] }) => Promise<void>;
};

/** Serves others on this machine or network. No window waits for it. */
export type LateServer = { readonly start: () => Promise<void> };

/** They stand in for features that are still to be built. Whoever builds one hands it in where its line is used, and removes it here. */
export const unbuilt = {
  peerAddresses: { reportAddr: async () => {} } satisfies PeerAddresses,
  p2pServer: { start: async () => {} } satisfies LateServer,
};
