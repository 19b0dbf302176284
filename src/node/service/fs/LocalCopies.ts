import { stat } from "node:fs/promises";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileUtils } from "@/node/service/fs/FileUtils";
import type { FsChecksum } from "@/node/service/fs/FsChecksum";

/** The copies of the server's files that lie in the drive folder. */
export class LocalCopies {
  private readonly log = new Logger("node/service/LocalCopies");

  constructor(
    private readonly disk: Pick<FileUtils, "localPath">,
    private readonly files: Pick<UserTables["files"], "fastUpdateStatIno">,
    private readonly checksum: Pick<FsChecksum, "md5">,
  ) {}

  /** Whether the local file differs from the server's copy. */
  async hasLocalChange(row: FileItem): Promise<boolean> {
    const localPath = this.disk.localPath(row);
    const local = localPath === "" ? undefined : await stat(localPath).catch(() => undefined);
    if (!local) {
      this.log.warn(`hasLocalChange false, illegal state, file not exist ${localPath}`);
      return false;
    }
    if (local.isDirectory()) return false;
    const fsMtime = Math.trunc(local.mtimeMs);
    const dbMtime = Number.parseInt(row.localBaseMTime, 10);
    const dbSize = Number.parseInt(row.size, 10);
    if (fsMtime === dbMtime) return false;
    if (local.size !== dbSize) {
      const found = `fsSize ${local.size} dbSize ${dbSize} fsMtime ${fsMtime} dbMtime ${dbMtime}`;
      this.log.info(`hasLocalChange ${localPath} ${found}`);
      return true;
    }
    if (row.localBaseMTime === "") {
      this.log.info(`hasLocalChange false caused by illeagal localBaseMTime ${localPath}`);
      return false;
    }
    return this.hasOtherContent(row, localPath, fsMtime);
  }

  /** Only the time differs: the content decides. Equal content gets the new time, so that nobody compares again. */
  private async hasOtherContent(row: FileItem, localPath: string, fsMtime: number): Promise<boolean> {
    const digest = await this.checksum.md5(localPath);
    if (!digest.success) {
      this.log.warn(`hasLocalChange true caused by md5 fail ${localPath}`); // the server's version must not overwrite it
      return true;
    }
    if (row.md5 !== "" && digest.checksum.toLowerCase() !== row.md5.toLowerCase()) {
      this.log.info(`hasLocalChange ${localPath} fsMd5 ${digest.checksum} dbMd5 ${row.md5}`);
      return true;
    }
    row.localBaseMTime = String(fsMtime);
    await this.files.fastUpdateStatIno(row);
    this.log.info(`update mtime when mtime change but md5 not change ${localPath}`);
    return false;
  }
}
