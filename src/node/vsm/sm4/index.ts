import { createCipheriv, createDecipheriv } from "node:crypto";
import { type BitArray, bytesFromBits, bytesToBits, concat } from "@/node/vsm/sm4/bitArray";
import * as gcm from "@/node/vsm/sm4/gcm";
import {
  base64ToByteArray,
  byteArrayToBase64,
  byteArrayToByteArray,
  byteArrayToHex,
  hexToByteArray,
  stringToByteArrayInUtf8,
  utf8ByteArrayToString,
} from "@/node/vsm/utils";

type CipherType = "base64" | "hex" | "text" | "bytes";
type Data = string | Uint8Array;

/** What stands on either side of a cipher object: "base64" suits text in and Base64 out, "text" the way back. */
const converters = {
  base64: { read: stringToByteArrayInUtf8, write: byteArrayToBase64 },
  hex: { read: hexToByteArray, write: byteArrayToHex },
  text: { read: base64ToByteArray, write: utf8ByteArrayToString },
  bytes: { read: byteArrayToByteArray, write: byteArrayToByteArray },
} as const;
type Result<Type extends CipherType> = ReturnType<(typeof converters)[Type]["write"]>;

type SM4Options<Type extends CipherType> = {
  /** 16 bytes. */
  readonly key: Uint8Array;
  /** 16 bytes in CBC. */
  readonly iv: Uint8Array;
  /** In GCM the tag of 16 bytes stands at the end of the message. */
  readonly mode: "cbc" | "gcm";
  readonly cipherType: Type;
};

/** The national block cipher. Every call takes one whole message and begins with the vector. */
export class SM4<Type extends CipherType = "bytes"> {
  constructor(private readonly options: SM4Options<Type>) {}

  encrypt(data: Data): Result<Type> {
    const { key, iv, mode } = this.options;
    return this.convert(data, (bytes) => {
      if (mode === "cbc") return run(createCipheriv("sm4-cbc", key, iv), bytes);
      const sealed = gcm.encrypt(this, bytesToBits(bytes), bytesToBits(iv));
      return bytesFromBits(concat(sealed.data, sealed.tag));
    });
  }

  /** Fails when the message does not end with its padding, or its tag. */
  decrypt(data: Data): Result<Type> {
    const { key, iv, mode } = this.options;
    return this.convert(data, (bytes) => {
      if (mode === "cbc") return run(createDecipheriv("sm4-cbc", key, iv), bytes);
      return bytesFromBits(gcm.decrypt(this, bytesToBits(bytes), bytesToBits(iv)));
    });
  }

  /** Enciphers one block of four words. */
  doBlockCrypt(block: BitArray): BitArray {
    const cipher = createCipheriv("sm4-ecb", this.options.key, null).setAutoPadding(false);
    return bytesToBits(run(cipher, bytesFromBits(block)));
  }

  private convert(data: Data, act: (bytes: Uint8Array) => Uint8Array): Result<Type> {
    const { read, write } = converters[this.options.cipherType] as {
      read: (data: Data) => Uint8Array;
      write: (bytes: Uint8Array) => Result<Type>;
    };
    return write(act(read(data)));
  }
}

const run = (cipher: ReturnType<typeof createCipheriv>, bytes: Uint8Array): Buffer =>
  Buffer.concat([cipher.update(bytes), cipher.final()]);
