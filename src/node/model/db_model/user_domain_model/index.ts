import type { SQLiteHelper } from "@quorvane/nm-db";
import type { SseMessage } from "@/common/contract/sseMessages";
import { CorpItemController } from "@/node/model/db_model/user_domain_model/CorpItemController";
import { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { FileSearches } from "@/node/model/db_model/user_domain_model/FileSearches";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { RecentFileItemController } from "@/node/model/db_model/user_domain_model/RecentFileItemController";
import { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import { StateRollUp } from "@/node/model/db_model/user_domain_model/StateRollUp";

export type UserTablesHost = {
  readonly store: () => Promise<SQLiteHelper>;
  readonly member: Member;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

export type UserTables = {
  readonly files: FileItemController;
  readonly rooms: RoomItemController;
  readonly corps: CorpItemController;
  readonly recentFiles: RecentFileItemController;
  readonly searches: FileSearches;
  /** Completes when the marks of folders, spaces and companies fit the files that were written before. */
  readonly settle: () => Promise<void>;
};

/** The tables of one member's store. */
export function createUserTables({ store, member, broadcast }: UserTablesHost): UserTables {
  const rooms = new RoomItemController(store, member);
  const corps = new CorpItemController(store, member);
  const files: FileItemController = new FileItemController(store, member, rooms, (of, changes) =>
    of.whenStored(() => void rollUp.start(changes)),
  );
  const rollUp = new StateRollUp({ files, rooms, corps }, broadcast);
  return {
    files,
    rooms,
    corps,
    recentFiles: new RecentFileItemController(store),
    searches: new FileSearches(store),
    settle: () => rollUp.start([]),
  };
}
