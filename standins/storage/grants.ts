import { decipher, encipher } from "../halyx/cipher";
import type { Content } from "./content";

/** Demanded of every download. */
export const ticketCookie = "storage_ticket";

type Use = "upload" | "download";

/**
 * What the drive server lets a client do with one content, closed to the client: it travels as the key of an upload or the cookie
 * of a download, so that storage keeps no list of them.
 */
export const writeGrant = (use: Use, content: Content, key: string): Buffer =>
  Buffer.from(encipher(JSON.stringify({ use, ...content }), key), "base64");

export function readGrant(use: Use, grant: Buffer, key: string): Content | undefined {
  try {
    const { use: granted, ...content } = JSON.parse(decipher(grant.toString("base64"), key)) as Content & { readonly use: Use };
    return granted === use ? content : undefined;
  } catch {
    return undefined; // made up
  }
}
