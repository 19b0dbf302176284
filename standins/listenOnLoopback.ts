import { randomInt } from "node:crypto";
import type { AddressInfo, Server } from "node:net";

const triedPorts = 50;

/**
 * For a server that is to come back at its address. The system gives its own ports to any connection, so one of those may be gone while the
 * server is down.
 */
export const chooseLastingPort = (): number => randomInt(10_240, 30_000);

/** Listens at the first free port from `fromPort` on; 0 lets the system choose. Answers the port. */
export async function listenOnLoopback(server: Server, fromPort: number): Promise<number> {
  for (let port = fromPort; ; port++) {
    try {
      await new Promise<void>((resolve, reject) => {
        server.once("error", reject);
        server.listen(port, "127.0.0.1", () => {
          server.off("error", reject);
          resolve();
        });
      });
      return (server.address() as AddressInfo).port;
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === "EADDRINUSE";
      if (!isTaken || port === 0 || port >= fromPort + triedPorts) throw error;
    }
  }
}
