import { networkInterfaces } from "node:os";

const [firstPort, lastPort] = [1024, 65_535];

/** The machine's own, so that it keeps it from run to run. */
export function countServerPort(deviceId: string): number {
  let hash = 1_315_423_911;
  const name = deviceId.toLowerCase();
  for (let at = name.length - 1; at >= 0; at--) hash ^= (hash << 5) + name.charCodeAt(at) + (hash >> 2);
  return (Math.abs(hash) % (lastPort - firstPort)) + firstPort;
}

/** Where to look when that one is taken. */
export const nextPort = (port: number): number => (port >= lastPort ? firstPort : port + 1);

/** The machine's address on the local network; empty when it is on none. */
export function getLocalIPAdress(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((one) => one ?? []);
  const own = addresses.find(
    ({ family, address, internal }) =>
      family === "IPv4" && !internal && address !== "127.0.0.1" && !address.startsWith("169.254."),
  );
  return own?.address ?? "";
}
