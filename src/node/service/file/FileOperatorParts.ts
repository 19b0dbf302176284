import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileNews } from "@/node/service/file/FileNews";
import type { ServerFiles } from "@/node/service/file/ServerFiles";
import type { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

export type FileOperatorParts = {
  readonly signIn: SignIn;
  readonly server: ServerFiles;
  readonly news: FileNews;
  readonly local: LocalFiles;
  /** Renames and moves in one space follow one another: what the server has done last is noted last. */
  readonly turns: FileItemTaskQueue;
  /** Takes records of the server over into the rows of a space, in its turn. */
  readonly saveRecords: (records: readonly Vorlix_FileInfo[], spaceId: string) => Promise<unknown>;
  readonly request: Pick<FileListRequest, "fetch" | "fetchDirRecursively">;
  readonly missions: Pick<MissionManager, "add" | "cancel" | "del" | "download" | "noteSources" | "stateOf" | "stop" | "upload">;
  readonly restarter: Pick<UploadRestarter, "handOn" | "restartUploadMission">;
};
