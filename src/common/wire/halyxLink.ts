/**
 * The link to the host app on Linux: a Unix socket in a folder that only the user may enter. Each message is one line of
 * JSON. A record with `is_encrypted` 1 travels as `cipher` alone: the base64 text of its JSON, enciphered with the link's
 * key (AES-256, ECB). An answer travels the way its request came.
 */
export type LinkMessage =
  | { readonly name: string; readonly record: unknown }
  | { readonly name: string; readonly cipher: string };

/** Lies beside the socket, readable by the user alone. Each key is a text of 32 characters, its characters the key bytes. */
export const linkKeysFile = "keys.json";

export type LinkKeys = {
  /** Enciphers whole records on the link. */
  readonly link: string;
  /** Enciphers the proxy password inside its record. */
  readonly proxyPassword: string;
  /** Enciphers the payload of links that travel by clipboard. */
  readonly token: string;
};
