import { join } from "node:path";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { chooseFolderName } from "@/node/service/disk/chooseFolderName";
import { readDriveMark, writeDriveMark, type DriveMark } from "@/node/service/disk/DriveMark";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { findVolume, tempFolderName } from "@/node/service/disk/DriveRoot";
import { OwnFolders } from "@/node/service/copies/OwnFolders";
import { PathDamon } from "@/node/service/login/PathDamon";
import { look } from "@/node/service/disk/Stats";

/** Makes the folder of the signed-in company ready for work: the one that the rows tell of, under the company's present name. */
export class CompanyFolder {
  private readonly log = new Logger("CompanyFolder");
  private readonly folders: OwnFolders;

  constructor(
    private readonly corpId: string,
    private readonly tables: UserTables,
    private readonly disk: FileUtils,
  ) {
    this.folders = new OwnFolders(tables, disk);
  }

  /** Answers its path; undefined while the company is not known. Fails while the drive folder's disk is away. */
  async open(): Promise<string | undefined> {
    const { driveVolume } = (await this.tables.corps.getCorpByCorpId(this.corpId)) ?? {};
    const driveMark = await PathDamon.openDriveRoot(this.disk.getDriveRoot(), driveVolume).catch((error: unknown) => {
      this.disk.root.lose();
      throw error;
    });
    // Alone: what others have read of one drive folder must not be noted of the next.
    const corp = await this.disk.alone(() => this.hold(driveMark));
    if (!corp) return undefined;
    const path = await this.disk.inTurn(() => this.followName(corp));
    if (!(await look(path))) await this.disk.mkdir(path);
    return path;
  }

  /**
   * Answers its path while the drive is at work, where the company may be called otherwise by now. What the member does to the folder
   * comparisons see to: they tell the member, too. Fails when another drive folder is there, which has to be opened.
   */
  check(): Promise<string> {
    return this.disk.inTurn(async () => this.followName((await this.tables.corps.getCorpByCorpId(this.corpId))!, true));
  }

  private async hold(driveMark: string): Promise<CorpItem | undefined> {
    const root = this.disk.getDriveRoot();
    const corp = await this.tables.corps.getCorpByCorpId(this.corpId);
    if (!corp || corp.encodedCorpName === "") return undefined;
    const identity = await this.disk.root.identify();
    const driveVolume = await findVolume(root);
    const mark = await readDriveMark(root);
    if (mark.id !== driveMark) throw new Error("another drive folder comes at this moment");
    if (corp.driveMark !== driveMark || corp.driveVolume !== driveVolume) await this.noteDrive(corp, mark, driveVolume);
    const { counts } = await readDriveMark(root);
    this.disk.root.hold(identity, { corpId: this.corpId, count: counts[this.corpId] ?? 0 });
    return corp;
  }

  private async noteDrive(corp: CorpItem, mark: DriveMark, driveVolume: string): Promise<void> {
    const { corps, files } = this.tables;
    // The mark alone may have been deleted. The company's folder tells, too.
    const { id: driveMark } = mark;
    const isOther = ![driveMark, ""].includes(corp.driveMark) && !(await this.findOwn(corp));
    if (isOther) this.log.warn("the drive folder is another one");
    if (corp.driveMark !== driveMark) await this.takeOverCount(corp, mark, isOther);
    const store = await corps.getSqliteHelper();
    await store.runTogether(async () => {
      if (isOther) await files.exchangeCopies(this.corpId, corp.driveMark, driveMark);
      // That of the last drive folder would tell the wrong thing if this one went before it was looked through.
      await corps.updateColumnsByCorpId(this.corpId, { driveMark, driveVolume, ...(isOther && { statIno: "" }) });
    });
  }

  /** From now on its count is held against that of the store. It stays behind only if it is an older copy of what it was. */
  private async takeOverCount({ driveCount }: CorpItem, { id, counts }: DriveMark, isOther: boolean): Promise<void> {
    const known = counts[this.corpId];
    const expected = isOther ? await this.tables.files.getDriveCount(this.corpId, id) : driveCount;
    const isNew = !isOther && known === undefined; // the member has deleted the mark
    if (!isNew && (known ?? 0) < expected) return;
    await writeDriveMark(this.disk.getDriveRoot(), {
      id,
      counts: { ...counts, [this.corpId]: Math.max(known ?? 0, driveCount) },
    });
  }

  /** The name of the company's folder, whatever the member has called it meanwhile. */
  private async findOwn({ statIno }: CorpItem): Promise<string | undefined> {
    return statIno === "" ? undefined : this.folders.findIn(this.disk.getDriveRoot(), statIno);
  }

  private async followName(corp: CorpItem, isRunning = false): Promise<string> {
    const { corps, rooms, files } = this.tables;
    const owners = (await corps.getAll()).map(({ corpid: id, encodedCorpName: folder }) => ({ id, folder }));
    const { platform } = await this.disk.names.read();
    const name = chooseFolderName(corp.name, this.corpId, [...owners, { id: "", folder: tempFolderName }], platform);
    const pathOf = (folder: string): string => join(this.disk.getDriveRoot(), folder);
    const from = pathOf((await this.findOwn(corp)) ?? corp.encodedCorpName);
    const to = pathOf(name);
    if (isRunning && name === corp.encodedCorpName) return to;
    if (from !== to && (await look(from))) {
      const isInUse = from === pathOf(corp.encodedCorpName) && (await this.disk.documents.isInUse(from, true));
      if (isInUse || (await this.disk.rename(from, to)) === "taken") {
        this.log.warn(`the company's folder ${from} can't become ${to}`);
        return pathOf(corp.encodedCorpName);
      }
    }
    if (name === corp.encodedCorpName) return to;
    const store = await corps.getSqliteHelper();
    await store.runTogether(async () => {
      await corps.updateColumnsByCorpId(this.corpId, { encodedCorpName: name });
      await rooms.updateCorpName(this.corpId, name);
      await files.updateCorpName(this.corpId, name);
    });
    return to;
  }
}
