import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import { FileItemBuilder } from "@/node/service/fs/FileItemBuilder";
import type { FileUtils } from "@/node/service/fs/FileUtils";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { ListedFiles } from "@/node/service/recent/ListedFiles";
import { RecentFileManager } from "@/node/service/recent/RecentFileManager";
import { MemberRequests } from "@/node/service/room/MemberRequests";
import { RoomManager } from "@/node/service/room/RoomManager";
import { SpaceFolders } from "@/node/service/room/SpaceFolders";
import { SpaceMirror } from "@/node/service/room/SpaceMirror";
import { ShareManager } from "@/node/service/share/ShareManager";
import { StarFileListFetcher } from "@/node/service/star/StarFileListFetcher";

export type SpaceServicesHost = {
  readonly rest: RestClient;
  readonly account: Pick<LoginAccount, "session">;
  readonly member: Member;
  readonly tables: UserTables;
  readonly disk: FileUtils;
  /** Told of each list of spaces that a page gets. */
  readonly onListed?: (isFromStore: boolean) => void;
};

/** Spaces, and what members may do and have done with the files in them. */
export function createSpaceServices({ rest, account, member, tables, disk, onListed }: SpaceServicesHost) {
  const requests = new MemberRequests(rest, account);
  const mirror = new SpaceMirror(requests, tables, new SpaceFolders(disk, tables));
  const listedFiles = new ListedFiles(tables, new FileItemBuilder(member, tables));
  return {
    RoomManager: new RoomManager(requests, account, tables, mirror, onListed),
    FileAuthManager: new FileAuthManager(requests, tables.files),
    ShareManager: new ShareManager(requests),
    RecentFileManager: new RecentFileManager(requests, tables, listedFiles),
    StarFileListFetcher: new StarFileListFetcher(requests, tables.files, listedFiles),
  };
}
