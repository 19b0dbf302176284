import { createHash } from "node:crypto";
import { networkInterfaces } from "node:os";

const hardwareAddress = /(?:[a-z0-9]{1,2}[:-]){5}[a-z0-9]{1,2}/i;
/** The last one belongs to a device that many machines of one maker have. */
const sharedAddresses: ReadonlySet<string> = new Set(["00:00:00:00:00:00", "ff:ff:ff:ff:ff:ff", "ac:de:48:00:11:22"]);

/** Names the machine by a network card of its own; empty when there is none. */
export function getMac(): string {
  const addresses = Object.values(networkInterfaces()).flatMap((one) => one ?? []);
  const address = addresses.find(({ mac }) => hardwareAddress.test(mac) && !sharedAddresses.has(mac));
  return address ? createHash("sha256").update(address.mac).digest("hex").slice(0, 16) : "";
}
