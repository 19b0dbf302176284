import net, { createServer } from "node:net";

/** Whether nobody listens on the loopback port at this moment. */
export function isPortFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once("error", () => resolve(false));
    probe.listen({ port, host: "127.0.0.1", exclusive: true }, () => probe.close(() => resolve(true)));
  });
}

/**
 * A loopback port that others can't have once somebody has listened at its socket, until it is released here: also between two
 * processes that are given the socket in turn, when callers wait in its queue.
 */
export type HeldPort = { readonly port: number; readonly socket: number; release(): void };

/** Node's own way to give one socket to several processes. All public ones take connections in this process, too. */
const { _createServerHandle: bind } = net as unknown as {
  /** A number is the system's error. */
  _createServerHandle(this: void, address: string, port: number, family: 4): { readonly fd: number; close(): void } | number;
};

export async function holdFreePort(from: number): Promise<HeldPort> {
  for (let port = from; port < 65_536; port++) {
    const held = (await isPortFree(port)) && bind("127.0.0.1", port, 4);
    if (typeof held === "object") return { port, socket: held.fd, release: () => held.close() };
  }
  throw new Error(`no free port from ${from} on`);
}
