import { FILELIST_SORTTYPE as SortType } from "@/common/constants/fileItem";
import type { ServiceOf } from "@/common/contract/calls";
import { Vorlix_MyFilesFunc } from "@/common/wire/fileServices";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { disk, Vorlix_MyFilesReq } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ListedFiles } from "@/node/service/recent/ListedFiles";

/** The files that the member has starred, over all spaces. */
export class StarFileListFetcher implements ServiceOf<"StarFileListFetcher"> {
  readonly getStartFileItemsOrderByFileName = this.inOrder(SortType.NAME);
  readonly getStartFileItemsOrderByFileSize = this.inOrder(SortType.SIZE);
  readonly getStartFileItemsOrderByModifyTime = this.inOrder(SortType.MTIME);
  readonly getStartFileItemsOrderByCreateTime = this.inOrder(SortType.CREATETIME);
  readonly getStartFileItemsOrderByCreaterName = this.inOrder(SortType.UPDATER);
  readonly getStartFileItemsOrderByOpenTime = this.inOrder(SortType.OPENTIME);

  constructor(
    private readonly signIn: SignIn,
    private readonly listedFiles: ListedFiles,
  ) {}

  /** The last changed first. */
  async listStarFiles(corpId: string, isLocal: boolean): Promise<readonly FileItem[]> {
    if (!isLocal) await this.fetchStarFiles(corpId);
    return this.getStartFileItemsOrderByModifyTime(corpId, false);
  }

  private async fetchStarFiles(corpId: string): Promise<void> {
    const { rest, identity } = this.signIn;
    const request = new Vorlix_MyFilesReq({ func: Vorlix_MyFilesFunc.kGetStarFiles, ...identity, corp_id: corpId });
    const { files } = await disk.myfiles(rest, request);
    const starred = new Set((await this.listedFiles.keep(files, corpId)).map(({ file_id }) => file_id));
    const others = (await this.getStartFileItemsOrderByModifyTime(corpId, false)).filter(({ file_id }) => !starred.has(file_id));
    for (const row of others) row.star = false;
    await this.signIn.tables.files.updateColumns(others, ["star"]);
  }

  private inOrder(sortType: number) {
    return (corpId: string, isAscending: boolean): Promise<FileItem[]> =>
      this.signIn.tables.files.listStarFiles(corpId, sortType, isAscending);
  }
}
