import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { look } from "@/node/service/disk/Stats";
import { ProcessPool } from "@/node/service/shell/ProcessPool";

export type DigestTask = { readonly algorithm: "md5" | "sha1"; readonly filePath: string };
/** The digest in small hexadecimal letters; none when the file can't be read. */
export type Checksum =
  | { readonly success: true; readonly filePath: string; readonly checksum: string }
  | { readonly success: false; readonly filePath: string };

/** Digests of whole files. Large ones are read by processes of their own. */
export class FsChecksum {
  private readonly pool = new ProcessPool("Md5-ProcessPool", "md5Script", 4);

  /** To start a process takes longer than to read a file of `mostBytesHere`, and thousands may have to be read. */
  constructor(private readonly mostBytesHere = 1_048_576) {}

  md5(filePath: string): Promise<Checksum> {
    return this.digest({ algorithm: "md5", filePath });
  }

  sha1(filePath: string): Promise<Checksum> {
    return this.digest({ algorithm: "sha1", filePath });
  }

  private async digest(task: DigestTask): Promise<Checksum> {
    const { algorithm, filePath } = task;
    const found = await look(filePath).catch(() => undefined);
    if (!found?.isFile()) return { success: false, filePath }; // reading a pipe would never end
    if (found.size > this.mostBytesHere) return this.pool.post(task);
    const content = await readFile(filePath).catch(() => undefined);
    if (!content) return { success: false, filePath };
    return { success: true, filePath, checksum: createHash(algorithm).update(content).digest("hex") };
  }
}
