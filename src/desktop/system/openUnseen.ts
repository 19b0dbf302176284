import { randomBytes } from "node:crypto";
import { createServer } from "node:http";
import { isSameUser } from "@/common/node/isSameUser";
import { closeAtOnce, listenOnLoopback } from "@/desktop/loopbackServer";

/**
 * Opens an address that may hold a secret. Every account of the machine can read what a program is started with: it gets an address of
 * ours, which leads on for our own user alone. A browser that has not come when the answer is called can't reach it, and gets the address
 * itself.
 */
export async function openUnseen(url: string, open: (address: string) => Promise<void>): Promise<() => void> {
  const path = `/${randomBytes(24).toString("base64url")}`;
  let isReached = false;
  const server = createServer((request, response) => {
    void isSameUser(request.socket).then((isOurs) => {
      if (request.url !== path || !isOurs) return response.writeHead(403).end();
      isReached = true;
      return response.writeHead(302, { location: url, "cache-control": "no-store", "referrer-policy": "no-referrer" }).end();
    });
  });
  const port = await listenOnLoopback(server);
  try {
    await open(`http://127.0.0.1:${port}${path}`);
  } catch (error) {
    closeAtOnce(server);
    throw error;
  }
  server.unref();
  return () => {
    closeAtOnce(server);
    if (!isReached) open(url).catch(() => {}); // it has just opened one
  };
}
