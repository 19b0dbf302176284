import { ProcessPool } from "@/node/service/shell/ProcessPool";

export type DigestTask = { readonly algorithm: "md5" | "sha1"; readonly filePath: string };
/** The digest in small hexadecimal letters; none when the file can't be read. */
export type Checksum =
  | { readonly success: true; readonly filePath: string; readonly checksum: string }
  | { readonly success: false; readonly filePath: string };

/** Digests of whole files, computed in processes of their own. */
export class FsChecksum {
  private readonly pool = new ProcessPool("Md5-ProcessPool", "md5Script", 4);

  md5(filePath: string): Promise<Checksum> {
    return this.pool.post({ algorithm: "md5", filePath } satisfies DigestTask);
  }

  sha1(filePath: string): Promise<Checksum> {
    return this.pool.post({ algorithm: "sha1", filePath } satisfies DigestTask);
  }
}
