import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import type { Undo } from "@/common/cleanup";
import type { ProxySetting } from "@/common/contract/mainService";
import { entryFile } from "@/common/entryFile";
import { followSignal } from "@/common/node/exchange";
import type { ReadRequest, WholeAnswer } from "@/common/node/HttpRoad";
import type { TrustMode } from "@/common/node/Proxy";

/** How the thread reaches the network, for as long as it lasts. */
export type ThreadNetwork = {
  readonly proxySetting: Partial<ProxySetting>;
  readonly trustMode: TrustMode;
  readonly systemRoots: readonly string[];
};

/** Without an address, the request that was given before is to end. */
export type Order =
  | { readonly id: number; readonly address: string; readonly request: Omit<ReadRequest, "signal"> }
  | { readonly id: number };
export type Reply =
  | { readonly id: number; readonly answer: Omit<WholeAnswer, "body"> & { readonly body: Uint8Array } }
  | { readonly id: number; readonly error: { readonly message: string; readonly code?: string; readonly wasHeard?: boolean } };

type Waiting = { resolve(answer: WholeAnswer): void; reject(error: Error): void; readonly undo: Undo };

/** Short requests, carried out in a thread of their own. */
export class RequestThread {
  private readonly worker: Worker;
  private readonly waiting = new Map<number, Waiting>();
  private orders: Order[] = [];
  private count = 0;
  private isLeft = false;

  constructor(network: ThreadNetwork, onEnd: () => void) {
    this.worker = new Worker(fileURLToPath(entryFile("requestWorker")), { workerData: network });
    this.worker.unref();
    this.worker.on("message", (replies: readonly Reply[]) => replies.forEach((reply) => this.take(reply)));
    const lose = (reason: unknown): void => {
      onEnd();
      // As when a connection breaks off: the servers may have heard them.
      const error = { message: `the thread of requests has ended: ${String(reason)}`, code: "ECONNRESET" };
      for (const id of this.waiting.keys()) this.take({ id, error });
    };
    this.worker.on("error", lose).on("exit", lose);
  }

  read(address: string, { signal, ...request }: ReadRequest): Promise<WholeAnswer> {
    const id = ++this.count;
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      const stop = (reason: Error): void => {
        this.order({ id });
        this.end(id)?.reject(reason);
      };
      this.waiting.set(id, { resolve, reject, undo: signal ? followSignal(signal, stop) : () => {} });
      this.order({ id, address, request });
    });
  }

  /** It ends after what is on its way. */
  leave(): void {
    this.isLeft = true;
    if (this.waiting.size === 0) void this.worker.terminate();
  }

  /** Those of a moment cross over together. */
  private order(order: Order): void {
    if (this.orders.push(order) > 1) return;
    setImmediate(() => {
      this.worker.postMessage(this.orders);
      this.orders = [];
    });
  }

  private take(reply: Reply): void {
    const waiting = this.end(reply.id);
    if ("error" in reply) return waiting?.reject(Object.assign(new Error(reply.error.message), reply.error));
    const { buffer, byteOffset, length } = reply.answer.body;
    return waiting?.resolve({ ...reply.answer, body: Buffer.from(buffer, byteOffset, length) });
  }

  private end(id: number): Waiting | undefined {
    const waiting = this.waiting.get(id);
    this.waiting.delete(id);
    waiting?.undo();
    if (this.isLeft && this.waiting.size === 0) void this.worker.terminate();
    return waiting;
  }
}
