import { isIPv4 } from "node:net";

/** Whether a host is this machine. No proxy leads there. */
export const isLoopback = (host: string): boolean =>
  host === "localhost" || host === "::1" || host === "[::1]" || (isIPv4(host) && host.startsWith("127."));
