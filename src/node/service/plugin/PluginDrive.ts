import { join } from "node:path";
import { Logger } from "@/common/logsink";
import { PathType, type ParsedPath, type PathParser } from "@/node/service/sync/PathParser";
import type { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import { markerName, type FileUtils } from "@/node/service/disk/FileUtils";
import type { SignIn } from "@/node/service/login/SignIn";
import { describeStates, makeRandomLiteFileItem, type LiteFileItem } from "@/node/service/plugin/protocol";
import type { RoomManager } from "@/node/service/room/RoomManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

export type PluginDriveParts = {
  readonly signIn: SignIn;
  readonly disk: FileUtils;
  readonly parser: Pick<PathParser, "parsePath">;
  readonly missions: Pick<MissionManager, "download">;
  readonly lists: Pick<FileListFetcher, "listFilesInDir">;
  readonly spaces: Pick<RoomManager, "ensureDirOfAllRoom">;
};

/** The drive folder of one sign-in, as the file explorer's plug-in asks for it by paths. */
export class PluginDrive {
  private readonly log = new Logger("node/service/PluginDrive");

  constructor(private readonly parts: PluginDriveParts) {}

  get root(): string {
    return this.parts.disk.getDriveRoot();
  }

  /** Where a row's copy lies, else where it belongs. */
  pathOf(row: { readonly drivePath: string; readonly copyDrivePath?: string }): string {
    const { disk } = this.parts;
    return disk.localPath({ drivePath: row.copyDrivePath || row.drivePath });
  }

  async describe(path: string): Promise<LiteFileItem> {
    try {
      const { pathType, entity } = await this.parts.parser.parsePath(path);
      if (entity) return describeStates(path, entity);
      this.log.info("GetLocalFileItem, nothing is known of a path", pathType, path);
    } catch (error) {
      this.log.warn("GetLocalFileItem parsePath fail:", error);
    }
    return describeStates(path);
  }

  _debugRandomLiteFileItem(relativePath: string): LiteFileItem {
    return makeRandomLiteFileItem(join(this.root, relativePath));
  }

  /** Only files: folders and what is no place of the drive are left alone. */
  async download(path: string): Promise<void> {
    const { pathType, entity } = await this.parts.parser.parsePath(path);
    if (pathType !== PathType.FilePath || entity.isDirectory() || entity.local_id === undefined) return;
    await this.parts.missions.download([entity], "PluginService");
  }

  async refresh(dir: string): Promise<void> {
    const parsed = await this.parts.parser.parsePath(dir);
    switch (parsed.pathType) {
      case PathType.FilePath:
      case PathType.RoomPath:
        return this.list(dir, parsed);
      case PathType.CorpPath:
        this.log.info(`PluginService:RefreshDir, pathType[Corp_dir], ${dir}`);
        return this.parts.spaces.ensureDirOfAllRoom();
      case PathType.DriveRoot:
        this.log.info(`PluginService:RefreshDir, pathType[Drive_dir], ${dir}`);
        await this.openCompany();
        return;
      default:
        this.log.warn(`PluginService:RefreshDir, ${dir} Not Support:`, parsed.pathType);
    }
  }

  /** The name of the company's folder, which is made when it is missing; undefined while the company is not known. */
  async openCompany(): Promise<string | undefined> {
    const { signIn, disk } = this.parts;
    const company = await signIn.tables.corps.getCorpByCorpId(signIn.corpId);
    if (!company || company.encodedCorpName === "") return undefined;
    const path = disk.localPath(company);
    const isExist = await disk.exists(path);
    this.log.info(`PluginService: corppath = ${path} isExist = ${isExist}`);
    // Without its mark the drive folder is away, and what is made in its place would be in its way.
    if (!isExist && (await disk.exists(join(this.root, markerName)))) {
      disk.whiteList.addFileToWhiteListRecursively(path);
      await disk.mkdir(path).catch((error: unknown) => this.log.error("PluginService: get localPath error:", error));
    }
    return company.encodedCorpName;
  }

  /** What is stored, then what the server has. */
  private async list(dir: string, { pathType, entity }: Extract<ParsedPath, { pathType: 3 | 4 }>): Promise<void> {
    const isFolder = pathType === PathType.RoomPath || entity.isDirectory();
    if (!isFolder) return this.log.error(`PluginService:RefreshDir error: get a _fileItem but this is a normal file, ${dir}`);
    const id = pathType === PathType.RoomPath ? entity.space_id : entity.file_id;
    for (const isLocal of [true, false]) await this.parts.lists.listFilesInDir(entity.corpId, entity.space_id, id, isLocal);
  }
}
