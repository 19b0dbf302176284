/**
 * The messages by which the bytes of one file go to the storage service, a block a request. Numbers are big-endian; sizes and
 * offsets of 64 bits travel as two words that lie apart.
 */
const magic = 0xabcd9876;
const command = 1007;
const headBytes = 16;
const word = 2 ** 32;

/** Where the client goes on: behind what it has sent, later, or earlier. */
export type CARGONResponse = { readonly end: boolean; readonly nextOffset: number };

/** A reply that is none, or refuses. */
class CARGONResponseError extends Error {
  constructor(
    message: string,
    /** What the uploader of pages fails with. */
    readonly pageMessage: string,
  ) {
    super(message);
  }
}

/** File key and digest with their lengths, as they stand in every message of an upload. */
type KeyFields = { readonly fileKey: string; readonly sha: string; readonly bytes: Uint8Array };

type BlockArguments = [
  fileKey: string,
  sha: string,
  file: { readonly size: number },
  data: Uint8Array,
  offset: number,
  storeId: string,
];

/** The client's side. A process needs one for all its uploads. */
export class CargonConverter {
  private readonly keyFields = new Map<string, KeyFields>();

  /** `file` is the whole one, `data` its bytes from `offset` on. */
  genCARGONRequestBody(...block: BlockArguments): Uint8Array<ArrayBuffer> {
    const data = block[3];
    const head = this.genCARGONRequestHead(...block);
    const message = new Uint8Array(head.length + data.length);
    message.set(head);
    message.set(data, head.length);
    return message;
  }

  /** What stands before the data. */
  genCARGONRequestHead(...[fileKey, sha, file, data, offset, storeId]: BlockArguments): Uint8Array<ArrayBuffer> {
    const fields = this.fieldsOf(storeId, fileKey, sha);
    const message = new Uint8Array(headBytes + fields.length + 20);
    const view = new DataView(message.buffer);
    view.setUint32(0, magic);
    view.setUint32(4, command);
    view.setUint32(12, message.length - headBytes + data.length);
    message.set(fields, headBytes);
    const at = headBytes + fields.length;
    view.setUint32(at, file.size % word);
    view.setUint32(at + 4, offset % word);
    view.setUint32(at + 8, data.length);
    view.setUint32(at + 12, Math.floor(file.size / word));
    view.setUint32(at + 16, Math.floor(offset / word));
    return message;
  }

  parseCARGONResponse(response: Uint8Array, storeId: string): CARGONResponse {
    const view = viewOf(response);
    const read = response.length < 4 ? `of ${response.length} bytes` : view.getUint32(0);
    if (read !== magic || response.length < 17)
      throw new CARGONResponseError(`CARGONResponse Unknow response with response ${read}`, "Unknow response");
    const result = view.getUint32(4);
    if (result !== 0) throw new CARGONResponseError(`CARGONResponse return error code${result}`, `cgi,${result}`);
    const status = view.getUint8(16);
    if (status === 1) {
      this.removeCache(storeId);
      return { end: true, nextOffset: 0 };
    }
    if (status !== 0 || response.length < 25)
      throw new CARGONResponseError(`CARGONResponse: Unknow status ${status}`, "Unknow status");
    return { end: false, nextOffset: view.getUint32(17) + view.getUint32(21) * word };
  }

  /** For uploads that end otherwise than with the storage service's word. */
  removeCache(storeId: string): void {
    this.keyFields.delete(storeId);
  }

  private fieldsOf(storeId: string, fileKey: string, sha: string): Uint8Array {
    const known = this.keyFields.get(storeId);
    if (known?.fileKey === fileKey && known.sha === sha) return known.bytes;
    const [key, digest] = [decodeHex(fileKey), decodeHex(sha)];
    const bytes = new Uint8Array(4 + key.length + digest.length);
    const view = viewOf(bytes);
    view.setUint16(0, key.length);
    bytes.set(key, 2);
    view.setUint16(2 + key.length, digest.length);
    bytes.set(digest, 4 + key.length);
    this.keyFields.set(storeId, { fileKey, sha, bytes });
    return bytes;
  }
}

export type CARGONRequest = {
  readonly fileKey: string;
  readonly sha: string;
  readonly fileSize: number;
  readonly offset: number;
  readonly data: Uint8Array;
};

/** The storage service's side. */
export function parseCARGONRequest(message: Uint8Array): CARGONRequest {
  const view = viewOf(message);
  if (view.getUint32(0) !== magic || view.getUint32(4) !== command) throw new Error("no block request");
  if (view.getUint32(12) !== message.length - headBytes) throw new Error("the payload has another length than its head says");
  let at = headBytes;
  const readField = (): string => {
    const length = view.getUint16(at);
    const field = encodeHex(message.subarray(at + 2, at + 2 + length));
    at += 2 + length;
    return field;
  };
  const [fileKey, sha] = [readField(), readField()];
  const data = message.subarray(at + 20);
  if (view.getUint32(at + 8) !== data.length) throw new Error("the block has another length than the request says");
  return {
    fileKey,
    sha,
    fileSize: view.getUint32(at) + view.getUint32(at + 12) * word,
    offset: view.getUint32(at + 4) + view.getUint32(at + 16) * word,
    data,
  };
}

export function genCARGONResponse({ end, nextOffset }: CARGONResponse, result = 0): Uint8Array {
  const message = new Uint8Array(25);
  const view = viewOf(message);
  view.setUint32(0, magic);
  view.setUint32(4, result);
  view.setUint8(16, Number(end));
  view.setUint32(17, nextOffset % word);
  view.setUint32(21, Math.floor(nextOffset / word));
  return message;
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array): DataView => new DataView(buffer, byteOffset, byteLength);

function decodeHex(text: string): Uint8Array {
  if (!/^(?:[\da-f]{2})*$/i.test(text)) throw new Error("parse hex err");
  const bytes = new Uint8Array(text.length / 2);
  for (let at = 0; at < bytes.length; at++) bytes[at] = Number.parseInt(text.slice(at * 2, at * 2 + 2), 16);
  return bytes;
}

const encodeHex = (bytes: Uint8Array): string => Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
