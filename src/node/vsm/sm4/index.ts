import { createCipheriv, createDecipheriv } from "node:crypto";
import {
  base64ToByteArray,
  byteArrayToBase64,
  byteArrayToByteArray,
  byteArrayToHex,
  hexToByteArray,
  stringToByteArrayInUtf8,
  utf8ByteArrayToString,
} from "@/node/vsm/utils";

export type CipherType = "base64" | "hex" | "text" | "bytes";
type Data = string | Uint8Array;

/** What stands on either side of a cipher object: "base64" suits text in and Base64 out, "text" the way back. */
const converters = {
  base64: { read: stringToByteArrayInUtf8, write: byteArrayToBase64 },
  hex: { read: hexToByteArray, write: byteArrayToHex },
  text: { read: base64ToByteArray, write: utf8ByteArrayToString },
  bytes: { read: byteArrayToByteArray, write: byteArrayToByteArray },
} as const;

export type SM4Options<Type extends CipherType> = {
  /** 16 bytes, like the vector. */
  readonly key: Uint8Array;
  readonly iv: Uint8Array;
  readonly mode: "cbc";
  readonly cipherType: Type;
};

/** The national block cipher. Every call takes one whole message and begins with the vector. */
export class SM4<Type extends CipherType = "bytes"> {
  constructor(private readonly options: SM4Options<Type>) {}

  encrypt(data: Data): ReturnType<(typeof converters)[Type]["write"]> {
    const { key, iv } = this.options;
    return this.convert(data, createCipheriv("sm4-cbc", key, iv));
  }

  /** Fails when the message does not end with its padding. */
  decrypt(data: Data): ReturnType<(typeof converters)[Type]["write"]> {
    const { key, iv } = this.options;
    return this.convert(data, createDecipheriv("sm4-cbc", key, iv));
  }

  private convert(data: Data, cipher: ReturnType<typeof createCipheriv>): ReturnType<(typeof converters)[Type]["write"]> {
    const { read, write } = converters[this.options.cipherType] as {
      read: (data: Data) => Uint8Array;
      write: (bytes: Uint8Array) => never;
    };
    return write(Buffer.concat([cipher.update(read(data)), cipher.final()]));
  }
}
