/** Sends short requests in a thread of its own, which takes TLS and HTTP from the one that makes them. It logs nothing. */
import { parentPort, workerData } from "node:worker_threads";
import { wasHeard } from "@/common/node/exchange";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import type { Order, Reply, ThreadNetwork } from "@/common/node/RequestThread";

const port = parentPort!;
const { proxySetting, systemRoots, trustMode } = workerData as ThreadNetwork;
const proxy = new Proxy(
  async () => proxySetting,
  async () => systemRoots,
);
const road = new HttpRoad(proxy, trustMode);
const stops = new Map<number, AbortController>();
let replies: Reply[] = [];

/** Those of a moment cross over together. */
function tell(reply: Reply): void {
  if (replies.push(reply) === 1) setImmediate(handOver);
}

function handOver(): void {
  const bodies = replies.flatMap((reply) => ("answer" in reply ? [reply.answer.body.buffer as ArrayBuffer] : []));
  port.postMessage(replies, bodies);
  replies = [];
}

async function carryOut({ id, address, request }: Extract<Order, { address: string }>): Promise<void> {
  const stop = new AbortController();
  stops.set(id, stop);
  try {
    const { body, ...answer } = await road.read(address, { ...request, signal: stop.signal });
    // Short ones lie in memory that others share.
    const own = body.length === body.buffer.byteLength ? body : Uint8Array.from(body);
    tell({ id, answer: { ...answer, body: own } });
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException;
    tell({ id, error: { message, code, wasHeard: wasHeard(error) } });
  } finally {
    stops.delete(id);
  }
}

port.on("message", (orders: readonly Order[]) => {
  for (const order of orders) {
    if ("address" in order) void carryOut(order);
    else stops.get(order.id)?.abort(); // nobody hears the reason
  }
});
