/** The storage server's process, and in a thread of it the reader of what arrives. Ends with its parent. */
import { createHash, randomBytes } from "node:crypto";
import { open } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import { plainPieceBytes, storedSizeOf } from "@/common/wire/storedFile";
import type { Misdeed } from "../faults";
import { Calls } from "./calls";
import { Checker, type Digests } from "./checker";
import { isGrown, pathOf, sealPiece, type Cipher, type Content } from "./content";
import { StorageServer, type SeenAtStorage } from "./storageServer";

/** What the parent asks of the storage process. */
export type StorageCalls = {
  /** Answers the port. */
  listen: (fromPort: number) => Promise<number>;
  /** Of the plain file; nothing while the content is not complete. */
  digest: (content: Content) => Promise<Digests | undefined>;
  share: (content: Content, newId: string) => Promise<boolean>;
  /** Stores a local file, or the bytes themselves, as a client would. */
  put: (storeId: string, source: string | Uint8Array, cipher: Cipher) => Promise<Content>;
};
export type ParentCalls = {
  takeMisdeed: (name: string) => Misdeed | undefined;
  note: (request: SeenAtStorage) => void;
};

type CheckerCalls = { follow: (content: Content, heldBytes: number) => void; digest: (content: Content) => Promise<Digests> };

function serve(folder: string, grantKey: string): void {
  const worker = new Worker(fileURLToPath(entryFile("standinsStorage")), { workerData: folder });
  const checker = new Calls<CheckerCalls>({
    send: (message) => worker.postMessage(message),
    listen: (take) => void worker.on("message", take),
  });
  const server = new StorageServer({
    folder,
    grantKey,
    takeMisdeed: (name) => parent.ask("takeMisdeed", name),
    note: (request) => void parent.ask("note", request),
    onGrown: (content, heldBytes) => void checker.ask("follow", content, heldBytes),
  });
  const calls: StorageCalls = {
    listen: (fromPort) => server.listen(fromPort),
    digest: async (content) =>
      isGrown(content) || (await server.isComplete(content)) ? checker.ask("digest", content) : undefined,
    share: (content, newId) => server.share(content, newId),
    put: (storeId, source, cipher) => put(folder, storeId, source, cipher),
  };
  const parent = new Calls<ParentCalls>(
    { send: (message) => void process.send?.(message), listen: (take) => void process.on("message", take) },
    calls,
  );
  process.on("disconnect", () => process.exit());
}

async function put(folder: string, storeId: string, source: string | Uint8Array, cipher: Cipher): Promise<Content> {
  const key = cipher === "none" ? "" : randomBytes(16).toString("base64");
  const [md5, sha] = [createHash("md5"), createHash("sha1")];
  const target = await open(pathOf(folder, storeId), "w", 0o600);
  let sizeBytes = 0;
  try {
    for await (const piece of piecesOf(source)) {
      md5.update(piece);
      sha.update(piece);
      sizeBytes += piece.length;
      await target.appendFile(cipher === "none" ? piece : sealPiece(piece, key, cipher));
    }
  } finally {
    await target.close();
  }
  const digests = { md5: md5.digest("hex"), sha: sha.digest("hex") };
  return { storeId, sizeBytes, storedBytes: key ? storedSizeOf(sizeBytes) : sizeBytes, ...digests, key };
}

async function* piecesOf(source: string | Uint8Array): AsyncGenerator<Buffer> {
  if (typeof source !== "string") {
    for (let at = 0; at < source.length; at += plainPieceBytes) yield Buffer.from(source.subarray(at, at + plainPieceBytes));
    return;
  }
  const file = await open(source);
  try {
    for (let at = 0; ; at += plainPieceBytes) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(plainPieceBytes), { position: at });
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}

if (isMainThread) {
  const [folder = "", grantKey = ""] = [process.argv[2], process.env["STORAGE_KEY"]];
  serve(folder, grantKey);
} else if (parentPort) {
  const port = parentPort;
  const checker = new Checker(workerData as string);
  new Calls({ send: (message) => port.postMessage(message), listen: (take) => void port.on("message", take) }, {
    follow: (content: Content, heldBytes: number) => checker.follow(content, heldBytes),
    digest: (content: Content) => checker.digest(content),
  } satisfies CheckerCalls);
}
