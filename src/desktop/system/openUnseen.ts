import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, createServer as createEntrance, type Socket } from "node:net";
import { isSameUser } from "@/common/node/isSameUser";

/**
 * Opens an address that may hold a secret. Every account of the machine can read what a program is started with: it gets an address of
 * ours, which leads on for our own user alone. A browser that has not come when the answer is called can't reach it, and gets `otherwise`.
 */
export async function openUnseen(url: string, otherwise: string, open: (address: string) => Promise<void>): Promise<() => void> {
  const path = `/${randomBytes(24).toString("base64url")}`;
  let isReached = false;
  const pages = createServer((request, response) => {
    if (request.url !== path) return response.writeHead(403).end();
    isReached = true;
    return response.writeHead(302, { location: url, "cache-control": "no-store", "referrer-policy": "no-referrer" }).end();
  });
  const connections = new Set<Socket>();
  /** Looked at before a request is read: another account would keep the program busy with them until the browser counts as lost. */
  const admit = async (connection: Socket): Promise<void> => {
    connections.add(connection);
    connection.on("close", () => connections.delete(connection)).on("error", () => {}); // it has left
    if (await isSameUser(connection)) pages.emit("connection", connection);
    else connection.destroy();
  };
  const entrance = createEntrance((connection) => void admit(connection));
  const close = (): void => {
    entrance.close();
    for (const connection of connections) connection.destroy();
  };
  await once(entrance.listen(0, "127.0.0.1"), "listening");
  const { port } = entrance.address() as AddressInfo;
  try {
    await open(`http://127.0.0.1:${port}${path}`);
  } catch (error) {
    close();
    throw error;
  }
  entrance.unref();
  return () => {
    close();
    if (!isReached) open(otherwise).catch(() => {}); // it has just opened one
  };
}
