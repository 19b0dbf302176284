import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";

const established = "01";

/** An IPv4 address as the system's table writes it; in the one of IPv6 it stands at the end. */
const hexOf = (address = ""): string =>
  address
    .split(".")
    .toReversed()
    .map((byte) => Number(byte).toString(16).padStart(2, "0"))
    .join("")
    .toUpperCase();

let lastReading: Promise<unknown> = Promise.resolve();
let nextReading: Promise<string> | undefined;

/** Who asks while the tables are read waits for the next time, with all others: each reading takes longer the more connections there are. */
function readTables(): Promise<string> {
  nextReading ??= lastReading.then(async () => {
    nextReading = undefined;
    const reading = Promise.all(["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "utf8").catch(() => "")));
    lastReading = reading;
    return (await reading).join("\n");
  });
  return nextReading;
}

/**
 * Whether a process of our own user is at the other end of a connection over loopback, which every account of the machine has.
 * Linux tells it in its table of connections, where each end has a row of its own; what can't be told is a no.
 */
export async function isSameUser({ localAddress, localPort, remoteAddress, remotePort }: Socket): Promise<boolean> {
  const end = (address?: string, port = 0): string => `${hexOf(address)}:${port.toString(16).padStart(4, "0").toUpperCase()}`;
  const [ours, theirs] = [end(localAddress, localPort), end(remoteAddress, remotePort)];
  const [row = ""] = new RegExp(`${theirs} \\w*${ours} ${established} .*`).exec(await readTables()) ?? [];
  const [, , , , , , owner] = row.split(/\s+/);
  return owner !== undefined && Number(owner) === process.geteuid?.();
}
