import type { Server } from "node:http";
import type { AddressInfo } from "node:net";

/** Answers the port, which the system chooses. */
export async function listenOnLoopback(server: Server): Promise<number> {
  server.requestTimeout = 0; // a long upload is no fault
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", () => {
      server.off("error", reject);
      resolve();
    });
  });
  return (server.address() as AddressInfo).port;
}

/** Waits for nobody: whoever is still connected is cut off. */
export function closeAtOnce(server: Server): void {
  server.close();
  server.closeAllConnections();
}
