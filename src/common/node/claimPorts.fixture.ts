import { createServer } from "node:net";

const rangeSize = 50;

/**
 * Answers the first of a range of ports that no other test and no connection is given: it lies below those that the system hands
 * out, and the port before it stays taken until the process ends.
 */
export async function claimPorts(): Promise<number> {
  for (let guard = 10_000; ; guard += rangeSize) {
    const isOurs = await new Promise<boolean>((resolve) => {
      const server = createServer().unref();
      server.once("error", () => resolve(false));
      server.listen(guard, "127.0.0.1", () => resolve(true));
    });
    if (isOurs) return guard + 1;
  }
}
