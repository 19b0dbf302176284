import type { SQLiteHelper } from "@quorvane/nm-db";
import type { SseMessage } from "@/common/contract/sseMessages";
import { CorpItemController } from "@/node/model/db_model/user_domain_model/CorpItemController";
import { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { RecentFileItemController } from "@/node/model/db_model/user_domain_model/RecentFileItemController";
import { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import { setRowContext, type Member } from "@/node/model/db_model/user_domain_model/rowContext";
import { StateRollUp } from "@/node/model/db_model/user_domain_model/StateRollUp";
import type { FsChecksum } from "@/node/service/fs/FsChecksum";

export type UserTablesHost = {
  /** The store of the account and company that are signed in at the moment of the call. */
  readonly store: () => Promise<SQLiteHelper>;
  readonly member: () => Member;
  readonly checksum: Pick<FsChecksum, "md5">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

export type UserTables = {
  readonly files: FileItemController;
  readonly rooms: RoomItemController;
  readonly corps: CorpItemController;
  readonly recentFiles: RecentFileItemController;
};

/** The tables of the per-account store, one of each for the process. */
export function createUserTables({ store, member, checksum, broadcast }: UserTablesHost): UserTables {
  const rooms = new RoomItemController(store);
  const corps = new CorpItemController(store, member);
  const files = new FileItemController(store, member, rooms, (rows) => void rollUp.start(rows));
  const rollUp = new StateRollUp(files, rooms, corps, broadcast);
  setRowContext({ member, files, rooms, corps, md5: (path) => checksum.md5(path) });
  return { files, rooms, corps, recentFiles: new RecentFileItemController(store) };
}
