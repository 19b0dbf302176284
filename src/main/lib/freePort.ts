import { createServer } from "node:net";

/** Whether nobody listens on the loopback port at this moment. */
export function isPortFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once("error", () => resolve(false));
    probe.listen({ port, host: "127.0.0.1", exclusive: true }, () => probe.close(() => resolve(true)));
  });
}

export async function findFreePort(from: number): Promise<number> {
  for (let port = from; port < 65_536; port++) if (await isPortFree(port)) return port;
  throw new Error(`no free port from ${from} on`);
}
