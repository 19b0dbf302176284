/** The state of a digest that is still growing. Any hash worker goes on with it. */
export type DigestState = Uint8Array;
type Growing = { readonly state: DigestState | undefined; readonly chunk: Blob };

/** What hash workers are asked, and what they answer. Digests are hexadecimal, in small letters. */
export type HashRequests = {
  readonly chunkMD5: (bytes: Uint8Array) => string;
  readonly appendMD5: (data: Growing) => DigestState;
  readonly appendSHA1: (data: Growing) => DigestState;
  /** Without a state of no bytes at all. */
  readonly getMD5: (state: DigestState | undefined) => string;
  readonly getSHA1: (state: DigestState | undefined) => string;
};

export type HashRequest<Type extends keyof HashRequests = keyof HashRequests> = {
  readonly type: Type;
  readonly data: Parameters<HashRequests[Type]>[0];
};

export type HashReply =
  | { readonly type: "ready" }
  | { readonly type: "done"; readonly data: ReturnType<HashRequests[keyof HashRequests]> }
  /** The file could not be read for the moment. */
  | { readonly type: "retry"; readonly data: string };
