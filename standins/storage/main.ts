/** The storage server's process, and in a thread of it the reader of what arrives. Ends with its parent. */
import { fileURLToPath } from "node:url";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import type { Misdeed } from "../faults";
import { ProcessCalls } from "./processCalls";
import { Checker, type Digests } from "./checker";
import { isGrown, type Cipher, type Content } from "./content";
import { putContent } from "./putContent";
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
/**
 * What the storage process asks of its parent. Arguments and answers cross as messages, so they
 * have to be plain data, and even takeMisdeed comes back as a promise.
 */
export type ParentCalls = {
  takeMisdeed: (name: string, sha: string) => Misdeed | undefined;
  note: (request: SeenAtStorage) => void;
};

type CheckerCalls = { follow: (content: Content, heldBytes: number) => void; digest: (content: Content) => Promise<Digests> };

function serve(folder: string, grantKey: string): void {
  const worker = new Worker(fileURLToPath(entryFile("standinsStorage")), { workerData: folder });
  const checker = new ProcessCalls<CheckerCalls>({
    send: (message) => worker.postMessage(message),
    listen: (take) => void worker.on("message", take),
  });
  const server = new StorageServer({
    folder,
    grantKey,
    // parent is declared further down, so these functions may run only after serve has got there;
    // a call from the constructor of the server would throw.
    takeMisdeed: (name, sha) => parent.ask("takeMisdeed", name, sha),
    note: (request) => parent.ask("note", request),
    // Not awaited: the answer to a block does not wait until the thread has read it.
    onGrown: (content, heldBytes) => void checker.ask("follow", content, heldBytes),
  });
  const calls: StorageCalls = {
    listen: (fromPort) => server.listen(fromPort),
    // Grown content has no file to be complete. For any other the check comes first, because
    // Checker forgets its reading once the digest is asked for and would fail at the end of a file
    // that is too short.
    digest: async (content) =>
      isGrown(content) || (await server.isComplete(content)) ? checker.ask("digest", content) : undefined,
    share: (content, newId) => server.share(content, newId),
    put: (storeId, source, cipher) => putContent(folder, storeId, source, cipher),
  };
  // Without a channel to a parent process.send is undefined: messages are dropped, and whatever
  // was asked stays unanswered.
  const parent = new ProcessCalls<ParentCalls>(
    { send: (message) => void process.send?.(message), listen: (take) => void process.on("message", take) },
    calls,
  );
  // The exit takes the worker thread down as well.
  process.on("disconnect", () => process.exit());
}

if (isMainThread) {
  const [folder = "", grantKey = ""] = [process.argv[2], process.env["STORAGE_KEY"]];
  serve(folder, grantKey);
} else if (parentPort) {
  const port = parentPort;
  const checker = new Checker(workerData as string);
  new ProcessCalls({ send: (message) => port.postMessage(message), listen: (take) => void port.on("message", take) }, {
    // Returns at once, so the answer to "follow" says nothing about how far the reading has come;
    // a failure turns up in "digest".
    follow: (content: Content, heldBytes: number) => checker.follow(content, heldBytes),
    digest: (content: Content) => checker.digest(content),
  } satisfies CheckerCalls);
}
