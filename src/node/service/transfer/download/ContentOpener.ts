import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { DownloadError } from "@/common/constants/MissionErrorCode";
import { entryFile } from "@/common/entryFile";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

/** A file to be made of what storage holds. */
export type OpenTask = {
  /** Grows in order until it has all. Gone in the end. */
  readonly storedPath: string;
  readonly storedBytes: number;
  /** The plain file while it grows. */
  readonly draftPath: string;
  /** Appears complete, written through to the disk. */
  readonly finishedPath: string;
  readonly sizeBytes: number;
  /** Of the plain file; empty when not known. */
  readonly md5: string;
  /** Empty when it lies in storage as it is. */
  readonly key: string;
  /** The likely one. */
  readonly cipher: PieceCipher;
};

/** The first message of an opening has the task. */
export type OpenRequest = { readonly id: number; readonly task?: OpenTask; readonly front: number; readonly isStopped?: boolean };
/** Its one answer: by then it has closed its files. */
export type OpenAnswer = {
  readonly id: number;
  /** `spoiled`: the content is wrong, not this machine. */
  readonly failure?: { readonly message: string; readonly spoiled?: "cipher" | "digest" };
};

export type Opening = {
  /** So many stored bytes are there. */
  readonly follow: (front: number) => void;
  readonly stop: () => void;
  /** Completes with the finished file. Fails with a `DownloaderError`. */
  readonly finished: Promise<void>;
};

/** Content that can't be used: what has come is of no more use. */
export class SpoiledContent extends DownloaderError {}

type Waiting = { readonly resolve: () => void; readonly reject: (error: Error) => void };

/** Makes plain, checked files of downloads while they arrive. One thread does it for all of them. */
export class ContentOpener {
  private worker: Worker | undefined;
  private readonly waiting = new Map<number, Waiting>();
  private count = 0;

  begin(task: OpenTask, front: number): Opening {
    const id = ++this.count;
    const worker = (this.worker ??= this.start());
    const send = (request: Omit<OpenRequest, "id">): void => worker.postMessage({ id, ...request } satisfies OpenRequest);
    const finished = new Promise<void>((resolve, reject) => this.waiting.set(id, { resolve, reject }));
    finished.catch(() => {}); // it may fail before anybody waits for it
    send({ task, front });
    return { finished, follow: (next) => send({ front: next }), stop: () => send({ front: 0, isStopped: true }) };
  }

  /** Nothing is opened any more. */
  async close(): Promise<void> {
    await this.worker?.terminate();
  }

  private start(): Worker {
    const worker = new Worker(fileURLToPath(entryFile("openWorker")));
    worker.unref();
    worker.on("message", ({ id, failure }: OpenAnswer) => {
      const waiting = this.waiting.get(id);
      this.waiting.delete(id);
      if (!failure) waiting?.resolve();
      else waiting?.reject(errorOf(failure));
    });
    const lose = (reason: unknown): void => {
      if (this.worker !== worker) return;
      this.worker = undefined;
      for (const { reject } of this.waiting.values()) reject(errorOf({ message: `the thread has ended: ${String(reason)}` }));
      this.waiting.clear();
    };
    worker.on("error", lose).on("exit", lose);
    return worker;
  }
}

function errorOf({ message, spoiled }: NonNullable<OpenAnswer["failure"]>): DownloaderError {
  if (!spoiled) return new DownloaderError(`DOWNLOAD_DECRYPT_ERROR: ${message}`, DownloadError.DOWNLOAD_DECRYPT_ERROR);
  const isDigest = spoiled === "digest";
  return new SpoiledContent(message, isDigest ? DownloadError.DOWNLOAD_DONE_HASH_ERROR : DownloadError.DOWNLOAD_DECRYPT_ERROR);
}
