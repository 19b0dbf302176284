import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import type { FileState } from "@/node/service/disk/Stats";

export type CopyOrder = { readonly id: number; readonly from: string; readonly to: string };
export type CopyReply = { readonly id: number } & (
  | { readonly state: FileState }
  | { readonly failure: { readonly message: string; readonly code?: string } }
);

type Waiting = { readonly done: (state: FileState) => void; readonly failed: (error: Error) => void };

/** Copies files for a process that has other things to do: each takes ten calls of the disk, and thousands come together. */
export class CopyThread {
  private worker?: Worker;
  private readonly waiting = new Map<number, Waiting>();
  private count = 0;

  /** As `copyToNew`. */
  copy(from: string, to: string): Promise<FileState> {
    return new Promise((done, failed) => {
      const worker = (this.worker ??= this.start());
      const id = ++this.count;
      this.waiting.set(id, { done, failed });
      worker.ref(); // a process must not end between an order and its answer
      worker.postMessage({ id, from, to } satisfies CopyOrder);
    });
  }

  /** What it still has in hand fails. */
  async close(): Promise<void> {
    await this.worker?.terminate();
  }

  private start(): Worker {
    const worker = new Worker(fileURLToPath(entryFile("copyWorker")));
    worker.on("message", (reply: CopyReply) => {
      const waiting = this.waiting.get(reply.id);
      this.waiting.delete(reply.id);
      if (this.waiting.size === 0) worker.unref();
      if ("state" in reply) waiting?.done(reply.state);
      else waiting?.failed(Object.assign(new Error(reply.failure.message), { code: reply.failure.code }));
    });
    const lose = (reason: unknown): void => {
      if (this.worker !== worker) return;
      this.worker = undefined;
      for (const { failed } of this.waiting.values())
        failed(new Error(`the thread that copies files has ended: ${String(reason)}`));
      this.waiting.clear();
    };
    worker.on("error", lose).on("exit", lose);
    return worker;
  }
}
