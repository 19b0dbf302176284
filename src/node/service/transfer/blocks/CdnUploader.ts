import { randomBytes } from "node:crypto";
import type { HttpRoad } from "@/common/node/HttpRoad";
import type { CARGONResponse } from "@/common/wire/cargonConverter";
import { plainPieceBytes, storedPieceBytes, storedSizeOf } from "@/common/wire/storedFile";
import type { CargonFile } from "@/node/service/transfer/blocks/CargonFile";
import { CargonUploader } from "@/node/service/transfer/blocks/CargonUploader";
import { digestOfKey, readNoted } from "@/node/service/transfer/blocks/sourceState";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import type { CompanyCipher } from "@/node/service/transfer/CompanyCipher";
import type { BlockUploader } from "@/node/service/transfer/engines";
import type { Upload } from "@/node/service/transfer/Upload";

/** Sends the files of the drive, enciphered with a key of their own, a piece a block. */
export class CdnUploader extends CargonUploader<Upload> implements BlockUploader {
  /** Sixteen bytes as Base64 text. */
  static GenerateRandomKey128(): string {
    return randomBytes(16).toString("base64");
  }

  constructor(
    road: Pick<HttpRoad, "read">,
    workers: WorkerQueue,
    private readonly cipher: Pick<CompanyCipher, "ofUploads">,
  ) {
    super(road, workers, { uploadFileBlockSize: plainPieceBytes });
  }

  /** An upload that goes on keeps its cipher, whatever the company uses now, and its key: half of each could not be opened. */
  protected override async prepare(file: CargonFile<Upload>): Promise<void> {
    const { cipher: earlier, keyDigest } = readNoted(file.source) ?? {};
    if (!earlier || keyDigest !== digestOfKey(file.contentKey)) file.forgetRegistration();
    const cipher = file.isRegistered && earlier ? earlier : await this.cipher.ofUploads(file.stop.signal);
    file.seal = { key: file.contentKey, cipher };
    file.encry_size = storedSizeOf(file.size);
    file.uploadedSize -= file.uploadedSize % plainPieceBytes;
  }

  protected override async sendData(
    file: CargonFile<Upload>,
    plainOffset: number,
    md5: string,
    data: Uint8Array,
  ): Promise<CARGONResponse> {
    const { encry_size: size } = file;
    const offset = (plainOffset / plainPieceBytes) * storedPieceBytes;
    const { end, nextOffset } = await this.sendBlock(file, { offset, size }, md5, data);
    // Inside a piece the service gets the whole piece again.
    const next = nextOffset >= size ? file.size : Math.floor(nextOffset / storedPieceBytes) * plainPieceBytes;
    return { end, nextOffset: next };
  }
}
