import { createReadStream } from "node:fs";
import { rm } from "node:fs/promises";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { plainPieceBytes, storedPieceBytes, storedSizeOf } from "@/common/wire/storedFile";
import type { CompanyCipher } from "@/node/service/transfer/CompanyCipher";
import type { AddressRequest } from "@/node/service/transfer/download/AddressRequest";
import { blockBytes, BlockStream } from "@/node/service/transfer/download/BlockStream";
import type { ContentThread } from "@/node/service/transfer/download/ContentThread";
import { Rooms } from "@/node/service/transfer/Rooms";
import { type ContentAddress, StoredContent } from "@/node/service/transfer/download/StoredContent";
import type { Download } from "@/node/service/transfer/Download";

export type StorageParts = {
  readonly road: Pick<HttpRoad, "open">;
  readonly addresses: Pick<AddressRequest, "send" | "confirm">;
  readonly cipher: Pick<CompanyCipher, "ofDownloads">;
  readonly thread: ContentThread;
};

/** Reads plain parts of one file from the company's storage, where it lies in enciphered pieces that don't begin where parts do. */
export class StoredChunks {
  private readonly rooms = new Rooms(blockBytes);
  private address: ContentAddress | undefined;
  private stream: BlockStream | undefined;

  constructor(
    private readonly parts: StorageParts,
    private readonly mission: Download,
  ) {}

  /** Of the part that is on its way. */
  get receivedBytes(): number {
    return this.stream?.receivedBytes ?? 0;
  }

  /** Fails when the member may not have the file any more, whoever gives its parts. */
  confirm(signal: AbortSignal): Promise<void> {
    return this.parts.addresses.confirm(this.mission, signal);
  }

  /** One part at a time. */
  async read(start: number, length: number, signal: AbortSignal): Promise<AsyncIterable<Buffer>> {
    const { fileInfoEncryKey: key, size, downloadTmpPath } = this.mission;
    const pieces = key === "" ? undefined : findPieces(start, length, size);
    const from = pieces?.from ?? start;
    const storedBytes = pieces?.storedBytes ?? length;
    const total = key === "" ? size : storedSizeOf(size);

    const stop = new AbortController();
    const end = (): void => stop.abort(signal.reason);
    if (signal.aborted) end();
    signal.addEventListener("abort", end);
    const path = `${downloadTmpPath}.p2p_stored`;
    const finishedPath = `${path}_plain`;
    try {
      await rm(path, { force: true }); // of another part
      const renew = async (): Promise<ContentAddress> =>
        (this.address = await this.parts.addresses.send(this.mission, stop.signal));
      const content = new StoredContent(this.parts.road, this.address ?? (await renew()), renew, stop.signal);
      const cipher = key === "" ? "aes" : await this.parts.cipher.ofDownloads();
      const sizeBytes = pieces?.plainBytes ?? length;
      const task = { path, finishedPath, sizeBytes, storedBytes, md5: "", key, cipher };
      const file = await this.parts.thread.open(task, stop.signal);
      const shifted: Pick<StoredContent, "read"> = {
        read: (first, last, _length, take) => content.read(from + first, from + last, total, take),
      };
      try {
        this.stream = new BlockStream(shifted, file, storedBytes, stop, this.rooms);
        await this.stream.run();
        await file.finish();
      } finally {
        await file.close();
      }
      const skipped = pieces?.skippedBytes ?? 0;
      return createReadStream(finishedPath, { start: skipped, end: skipped + length - 1 });
    } finally {
      this.stream = undefined;
      signal.removeEventListener("abort", end);
    }
  }
}

/** The whole pieces that a plain part lies in. */
function findPieces(start: number, length: number, size: number) {
  const first = Math.floor(start / plainPieceBytes);
  const end = Math.ceil((start + length) / plainPieceBytes);
  const from = first * storedPieceBytes;
  return {
    from,
    storedBytes: Math.min(end * storedPieceBytes, storedSizeOf(size)) - from,
    plainBytes: Math.min(end * plainPieceBytes, size) - first * plainPieceBytes,
    skippedBytes: start - first * plainPieceBytes,
  };
}
