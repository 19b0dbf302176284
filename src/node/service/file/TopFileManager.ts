import type { ServiceOf } from "@/common/contract/calls";
import type { TopFile } from "@/common/contract/topFileManager";
import { Logger } from "@/common/logsink";
import { Vorlix_UserSettingFunc as Func } from "@/common/wire/account";
import { DriveResult } from "@/common/wire/results";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { disk, Vorlix_DocTopInfo, Vorlix_DocTopInfoReq } from "@/node/model/logic_model/disk";
import type { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import type { SignIn } from "@/node/service/login/SignIn";
import type { HttpError } from "@/node/service/rest/HttpError";

/** The files and folders that the member has pinned. Their list lies on the server. */
export class TopFileManager implements ServiceOf<"TopFileManager"> {
  private readonly log = new Logger("node/service/TopFileManager");

  constructor(
    private readonly signIn: SignIn,
    private readonly fetcher: Pick<FileListFetcher, "updateFileInfoFromServer">,
  ) {}

  async getTopFileList(): Promise<ReadonlyArray<FileItem | TopFile>> {
    const { doc_top_info: pinned } = await this.ask({ func: Func.kGetDocTopInfo });
    const entries = (pinned?.file_id ?? []).flatMap((text) => this.read(text) ?? []);
    this.log.info("getTopFileList list info from server is", entries.length);
    return this.fetchTopFileInfoFromServer(entries);
  }

  async setTopFileList(list: readonly TopFile[]): Promise<object> {
    const file_id = list.map(({ id, topId, isPersonalSpace }) => JSON.stringify({ id, topId, isPersonalSpace }));
    this.log.info("setTopFileList params is", file_id);
    return this.ask({ func: Func.kSetDocTopInfo, doc_top_info: new Vorlix_DocTopInfo({ file_id }) });
  }

  /** What is gone is left out. What can't be read now comes with its ids alone: else the next change would take it off the list. */
  private async fetchTopFileInfoFromServer(entries: readonly TopFile[]): Promise<Array<FileItem | TopFile>> {
    const { files } = this.signIn.tables;
    const found: Array<FileItem | TopFile> = [];
    for (const entry of entries) {
      try {
        const item = entry.isPersonalSpace
          ? entry
          : ((await files.getFileItemByRemoteFileId(entry.id)) ?? (await this.fetcher.updateFileInfoFromServer(entry.id)));
        found.push(item ?? entry);
      } catch (error) {
        this.log.error("topfilemanager getFileItemByRemoteFileId error:", error);
        if ((error as HttpError).ret !== DriveResult.noSuchFile) found.push(entry);
      }
    }
    return found;
  }

  /** One entry that can't be read hides no other: the next change of the list would lose them. */
  private read(text: string): TopFile | undefined {
    try {
      const entry = JSON.parse(text) as TopFile | null;
      if (typeof entry?.id === "string") return entry;
    } catch {
      // told below
    }
    this.log.error("getTopFileList error", text);
    return undefined;
  }

  private ask(fields: Partial<Vorlix_DocTopInfoReq>) {
    const { rest, identity } = this.signIn;
    return disk.doctopinfo(rest, new Vorlix_DocTopInfoReq({ ...identity, ...fields }));
  }
}
