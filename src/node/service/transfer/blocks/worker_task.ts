import type { Worker } from "node:worker_threads";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

/** The block is one piece of a file that is stored enciphered: then digest and bytes are those that are sent. */
export type Seal = { readonly key: string; readonly cipher: PieceCipher };

export type BlockRequest = {
  readonly type: "chunkMD5";
  readonly path: string;
  readonly offset: number;
  readonly size: number;
  readonly fileSize: number;
  readonly seal?: Seal;
  /** Where the result goes. */
  readonly room: SharedArrayBuffer;
};
/** To the end of the file without a `size`. */
export type HashRequest = { readonly type: "hash"; readonly path: string; readonly offset: number; readonly size?: number };
export type WorkerRequest = BlockRequest | HashRequest | { readonly type: "cancel" };

/** Digests are small hexadecimal letters. */
export type FileDigests = { readonly md5: string; readonly sha: string };
export type BlockResult = {
  readonly md5: string;
  readonly buffer: Uint8Array<SharedArrayBuffer>;
  /** Of a file that is no longer than this block, as it was just read. */
  readonly whole?: FileDigests;
};

export type HashReply =
  | { readonly type: "ready" }
  /** So many bytes are read. */
  | { readonly type: "hash"; readonly data: { readonly offset: number } }
  | { readonly type: "done"; readonly data: BlockResult | FileDigests | { readonly error?: string } }
  | { readonly type: "retry"; readonly errorCode: string; readonly errorMessage: string; readonly stack: string };

/** The first comes first. */
export const priorities = ["Send", "SendRead", "BlockHash", "FileSHA1", "FileMD5", "PreReadFileHash", "PreBlockHash"] as const;
export type Priority = (typeof priorities)[number];

export class WorkerTaskError extends Error {
  constructor(
    message: string,
    /** "Inner": the worker is lost. */
    readonly kind: "Inner" | "Outer",
    /** The file system's. */
    readonly code = "",
  ) {
    super(message);
  }
}

/** One request to a hash worker. It waits for its turn in the pool. */
export class WorkerTask<Result = unknown> {
  isFinished = false;
  private thread: Worker | undefined;
  private isCancelled = false;
  private resolve!: (result: Result) => void;
  private reject!: (error: Error) => void;
  private readonly outcome = new Promise<Result>((resolve, reject) => Object.assign(this, { resolve, reject }));

  constructor(
    private readonly message: BlockRequest | HashRequest,
    readonly priority: Priority,
    private readonly onProgress: (readBytes: number) => void = () => {},
  ) {
    this.outcome.catch(() => {}); // reading ahead may fail without anybody waiting
  }

  get isRunning(): boolean {
    return this.thread !== undefined;
  }

  result(): Promise<Result> {
    return this.outcome;
  }

  /**
   * Hands the request to a worker that has nothing else to do. `onFree` hears when that is so again, or what has ended the worker.
   * False when nobody wants the result any more.
   */
  configWorker(thread: Worker, onFree: (loss?: WorkerTaskError) => void): boolean {
    if (this.isFinished) return false;
    this.thread = thread;
    const end = (loss?: WorkerTaskError): void => {
      thread.off("message", hear).off("error", lose).off("exit", lose);
      this.thread = undefined;
      if (loss) this.fail(loss);
      onFree(loss);
    };
    const lose = (reason: unknown): void => end(new WorkerTaskError(`the hash worker has ended: ${String(reason)}`, "Inner"));
    const hear = (reply: HashReply): void => {
      if (reply.type === "hash" && !this.isFinished) this.onProgress(reply.data.offset);
      if (reply.type !== "done" && reply.type !== "retry") return;
      // The answer to "cancel" is still to come, and must not reach the worker's next task.
      if (this.isCancelled && (reply.type === "retry" || "md5" in reply.data)) return;
      if (reply.type === "done") this.succeed(reply.data as Result);
      else this.fail(new WorkerTaskError(reply.errorMessage, "Outer", reply.errorCode));
      end();
    };
    thread.on("message", hear).on("error", lose).on("exit", lose);
    thread.postMessage(this.message satisfies WorkerRequest);
    return true;
  }

  /** The worker stops reading a whole file; a block it reads to its end. */
  abort(): void {
    if (this.isFinished) return;
    this.fail(new WorkerTaskError("nobody waits for it any more", "Outer", "ABORTED"));
    if (this.message.type !== "hash" || !this.thread) return;
    this.isCancelled = true;
    this.thread.postMessage({ type: "cancel" } satisfies WorkerRequest);
  }

  private succeed(result: Result): void {
    this.isFinished = true;
    this.resolve(result);
  }

  private fail(error: WorkerTaskError): void {
    this.isFinished = true;
    this.reject(error);
  }
}
