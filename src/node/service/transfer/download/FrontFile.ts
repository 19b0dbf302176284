import { open, type FileHandle } from "node:fs/promises";
import { DownloadError } from "@/common/constants/MissionErrorCode";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";

/** What has come of a content, without gaps: its length is where the next attempt goes on. */
export class FrontFile {
  private constructor(
    private readonly file: FileHandle,
    private ownLength: number,
  ) {}

  static async open(path: string, mostBytes: number): Promise<FrontFile> {
    const file = await open(path, "a+", 0o600);
    let { size } = await file.stat();
    if (size > mostBytes) await file.truncate((size = 0)); // of something else
    return new FrontFile(file, size);
  }

  get length(): number {
    return this.ownLength;
  }

  async append(bytes: Uint8Array): Promise<void> {
    try {
      await this.file.appendFile(bytes);
    } catch (error) {
      await this.file.truncate(this.ownLength); // a full disk takes half of it
      throw new DownloaderError(`ERROR_MERGE: ${(error as Error).message}`, DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL);
    }
    this.ownLength += bytes.length;
  }

  close(): Promise<void> {
    return this.file.close();
  }
}
