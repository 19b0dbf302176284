/*
 * Brings the company's rows and its folder on disk into agreement, and answers the folder's path.
 * The drive root is opened first and its mark compared with the stored one, then the folder
 * follows the company's name, and last it is made if nothing is there.
 */
import { join } from "node:path";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { chooseFolderName } from "@/node/service/fs/chooseFolderName";
import { tempFolderName, type FileUtils } from "@/node/service/fs/FileUtils";
import { PathDamon } from "@/node/service/fs/PathDamon";
import { look } from "@/node/service/fs/Stats";

/** Makes the folder of the signed-in company ready for work: the one that the rows tell of, under the company's present name. */
export class CompanyFolder {
  private readonly log = new Logger("DriveManager");

  constructor(
    private readonly corpId: string,
    private readonly tables: UserTables,
    private readonly disk: FileUtils,
  ) {}

  /** Answers its path; undefined while the company is not known. Fails while the drive folder's disk is away. */
  async open(): Promise<string | undefined> {
    const mark = await PathDamon.openDriveRoot(this.disk.getDriveRoot());
    const corp = await this.tables.corps.getCorpByCorpId(this.corpId);
    if (!corp || corp.encodedCorpName === "") return undefined;
    if (corp.driveMark !== mark) {
      // An empty mark means that none was noted before, so there is nothing to forget. Copies are
      // forgotten before the new mark is stored: if that fails, the next call finds the old mark
      // and does it again.
      if (corp.driveMark !== "") {
        this.log.warn("the drive folder is another one, what is known of copies begins anew");
        await this.tables.files.forgetAllCopies(this.corpId);
      }
      await this.tables.corps.updateColumnsByCorpId(this.corpId, { driveMark: mark });
    }
    const path = await this.disk.inTurn(() => this.followName(corp));
    if (!(await look(path))) await this.disk.mkdir(path);
    return path;
  }

  /**
   * The disk goes first and the rows follow. If the old folder is missing, only the rows change,
   * and open makes the new folder.
   */
  private async followName(corp: CorpItem): Promise<string> {
    const { corps, rooms, files } = this.tables;
    const owners = (await corps.getAll()).map(({ corpid: id, encodedCorpName: folder }) => ({ id, folder }));
    const name = chooseFolderName(corp.name, this.corpId, [...owners, { id: "", folder: tempFolderName }]);
    const [from, to] = [corp.encodedCorpName, name].map((folder) => join(this.disk.getDriveRoot(), folder)) as [string, string];
    if (from === to) return from;
    if (await look(from)) {
      await this.disk.rename(from, to);
      // Looks again, because the old folder may still be there after the rename. Then the rows
      // keep the old name, and go on pointing to where the files are.
      if (await look(from)) {
        this.log.warn(`the company keeps its folder ${from}, which can't become ${to}`);
        return from;
      }
    }
    const store = await corps.getSqliteHelper();
    // Company, rooms and files all hold the folder's name, so the three updates belong together.
    await store.runTogether(async () => {
      await corps.updateColumnsByCorpId(this.corpId, { encodedCorpName: name });
      await rooms.updateCorpName(this.corpId, name);
      await files.updateCorpName(this.corpId, name);
    });
    return to;
  }
}
