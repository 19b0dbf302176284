/*
 * Computes MD5 and SHA-1 away from the page's thread. The two hashers are shared by all requests
 * but keep nothing that a later one relies on: a request brings its state along, and an append
 * gives the grown state back. `ready` goes out once both hashers exist and the listener is in
 * place.
 */
import { createMD5, createSHA1, type IHasher } from "hash-wasm";
import type { HashReply, HashRequest, HashRequests } from "@/renderer/editor/uploads/hashRequests";

const load = (hasher: IHasher, state: Uint8Array | undefined): IHasher => (state ? hasher.load(state) : hasher.init());

async function append(hasher: IHasher, { state, chunk }: HashRequest<"appendMD5">["data"]): Promise<Uint8Array> {
  // The bytes are read before the shared hasher is touched. Load, update and save then run without
  // a pause, so no other request can mix its bytes in. A failed read rejects and is answered with
  // `retry`.
  const bytes = new Uint8Array(await chunk.arrayBuffer());
  return load(hasher, state).update(bytes).save();
}

type Answers = {
  readonly [Type in keyof HashRequests]: (
    data: HashRequest<Type>["data"],
  ) => ReturnType<HashRequests[Type]> | Promise<ReturnType<HashRequests[Type]>>;
};

const reply = (message: HashReply): void => postMessage(message);

async function start(): Promise<void> {
  const [md5, sha1] = await Promise.all([createMD5(), createSHA1()]);
  const answers: Answers = {
    chunkMD5: (bytes) => md5.init().update(bytes).digest(),
    appendMD5: (data) => append(md5, data),
    appendSHA1: (data) => append(sha1, data),
    getMD5: (state) => load(md5, state).digest(),
    getSHA1: (state) => load(sha1, state).digest(),
  };
  addEventListener("message", ({ data: { type, data } }: MessageEvent<HashRequest>) => {
    Promise.resolve(answers[type](data as never)).then(
      (result) => reply({ type: "done", data: result }),
      (error: unknown) => reply({ type: "retry", data: String(error) }),
    );
  });
  reply({ type: "ready" });
}

start().catch((error: unknown) =>
  setTimeout(() => {
    throw error; // the page hears of it as an error of its worker
  }),
);
