import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { DownloadError } from "@/common/constants/MissionErrorCode";
import { entryFile } from "@/common/entryFile";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

/** A file to be made of what storage holds. */
export type ContentTask = {
  /** Where it grows. What an earlier attempt has left there stays. */
  readonly path: string;
  /** Where it appears when it is complete, right and written through to the disk. */
  readonly finishedPath: string;
  readonly sizeBytes: number;
  readonly storedBytes: number;
  /** Of the plain file; empty when not known. */
  readonly md5: string;
  /** Empty when it lies in storage as it is. */
  readonly key: string;
  /** The likely one. */
  readonly cipher: PieceCipher;
};

type Call =
  | { readonly name: "begin"; readonly task: ContentTask }
  | { readonly name: "append"; readonly stored: Uint8Array }
  | { readonly name: "finish" }
  | { readonly name: "close"; readonly isSpoiled: boolean };
export type ContentCall = { readonly id: number; readonly file: number } & Call;

/** "cipher" and "digest": the content is wrong, not this machine. */
export type Flaw = "cipher" | "digest" | "disk";
export type ContentReply = {
  readonly id: number;
  readonly value?: number;
  readonly failure?: { readonly message: string; readonly flaw?: Flaw };
};

const errorCodes = {
  cipher: DownloadError.DOWNLOAD_DECRYPT_ERROR,
  digest: DownloadError.DOWNLOAD_DONE_HASH_ERROR,
  disk: DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL,
} as const;

type Waiting = { readonly resolve: (value: number) => void; readonly reject: (error: Error) => void };

/** The thread that makes files of all downloads. */
export class ContentThread {
  private worker: Worker | undefined;
  private readonly waiting = new Map<number, Waiting>();
  private count = 0;

  /** What an earlier attempt has left is read first, which takes a while for a large file. */
  async open(task: ContentTask, signal: AbortSignal): Promise<ContentFile> {
    const file = ++this.count;
    const ask = (call: Call): Promise<number> => this.ask(file, call);
    const close = (): Promise<unknown> => ask({ name: "close", isSpoiled: false }).catch(() => {});
    signal.addEventListener("abort", close, { once: true });
    try {
      return new ContentFile(ask, await ask({ name: "begin", task }));
    } catch (error) {
      await close();
      signal.throwIfAborted();
      throw error;
    } finally {
      signal.removeEventListener("abort", close);
    }
  }

  async close(): Promise<void> {
    await this.worker?.terminate();
  }

  private ask(file: number, call: Call): Promise<number> {
    const id = ++this.count;
    this.worker ??= this.start();
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.worker?.postMessage({ id, file, ...call } satisfies ContentCall);
    });
  }

  private start(): Worker {
    const worker = new Worker(fileURLToPath(entryFile("contentWorker")));
    worker.unref();
    worker.on("message", ({ id, value = 0, failure }: ContentReply) => {
      const waiting = this.waiting.get(id);
      this.waiting.delete(id);
      if (!failure) return waiting?.resolve(value);
      const { message, flaw } = failure;
      return waiting?.reject(flaw ? new DownloaderError(message, errorCodes[flaw]) : new Error(message));
    });
    const lose = (reason: unknown): void => {
      if (this.worker !== worker) return;
      this.worker = undefined;
      for (const { reject } of this.waiting.values()) reject(new Error(`the thread of downloads has ended: ${String(reason)}`));
      this.waiting.clear();
    };
    worker.on("error", lose).on("exit", lose);
    return worker;
  }
}

/** The plain file of a download, while it grows. */
export class ContentFile {
  constructor(
    private readonly ask: (call: Call) => Promise<number>,
    private ownLength: number,
  ) {}

  /** So many stored bytes need not come any more. */
  get length(): number {
    return this.ownLength;
  }

  /** Whole pieces, but for the end. The bytes lie in shared memory, and stay as they are until this completes. */
  async append(stored: Uint8Array<SharedArrayBuffer>): Promise<void> {
    await this.ask({ name: "append", stored });
    this.ownLength += stored.length;
  }

  async finish(): Promise<void> {
    await this.ask({ name: "finish" });
  }

  async close(failure?: unknown): Promise<void> {
    const { cipher, digest } = errorCodes;
    const isSpoiled = failure instanceof DownloaderError && [cipher, digest].some((code) => code === failure.errorCode);
    await this.ask({ name: "close", isSpoiled });
  }
}
