import { ErrorCode } from "@/common/error/errorMsgConfig";
import { inChunks } from "@/common/utils/inChunks";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import { HttpError, isRefusal } from "@/node/service/rest/HttpError";

/** A member may keep thousands of folders, and each costs a way to the server. */
const listsAtOnce = 8;

/**
 * Lists what the sync drive has to know before it acts: after a time without the server, files that seem new here may be there already.
 */
export class DriveLists {
  private readonly listings = new Map<string, Promise<void>>();

  constructor(
    private readonly tables: Pick<UserTables, "rooms" | "files">,
    private readonly fetcher: Pick<FileListFetcher, "listForDrive">,
  ) {}

  /** From now on everything is to be listed again. */
  forget(): void {
    this.listings.clear();
  }

  /** Completes when the folder has been listed since the last `forget`. */
  async ensureListed(spaceId: string, folderId: string): Promise<void> {
    const isByFolder = await this.tables.rooms.getPageRequestByRoomId(spaceId);
    const key = isByFolder ? folderId : spaceId;
    let listing = this.listings.get(key);
    if (!listing) {
      listing = this.list(spaceId, isByFolder ? folderId : spaceId);
      this.listings.set(key, listing);
      listing.catch(() => this.listings.delete(key));
    }
    await listing;
  }

  /** The server has just made the folder: there is nothing in it to know of. */
  noteNew(folderId: string): void {
    this.listings.set(folderId, Promise.resolve());
  }

  /** The folders that hold files of the space on this machine. One that is gone or closed keeps back no others. */
  async listKept(spaceId: string): Promise<void> {
    const { files, rooms } = this.tables;
    if (!(await files.hasKeptFiles(spaceId))) return;
    if (!(await rooms.getPageRequestByRoomId(spaceId))) return this.ensureListed(spaceId, spaceId);
    const list = (folderId: string): Promise<void> =>
      this.ensureListed(spaceId, folderId).catch((error: unknown) => {
        if (!isRefusal(error)) throw error;
      });
    for (const part of inChunks(await files.getKeptFolderIds(spaceId), listsAtOnce)) await Promise.all(part.map(list));
  }

  private async list(spaceId: string, folderId: string): Promise<void> {
    const ret = await this.fetcher.listForDrive({ spaceId, folderId });
    if (ret === 0) return;
    const isRefused = ret !== ErrorCode.ServiceError;
    throw new HttpError("the folder can't be listed", { ...(isRefused && { ret }), url: "disk/newfilemgr" });
  }
}
