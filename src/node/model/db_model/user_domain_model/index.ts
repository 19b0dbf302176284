import type { SQLiteHelper } from "@quorvane/nm-db";
import type { SseMessage } from "@/common/contract/sseMessages";
import { CorpItemController } from "@/node/model/db_model/user_domain_model/CorpItemController";
import { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { RecentFileItemController } from "@/node/model/db_model/user_domain_model/RecentFileItemController";
import { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import { StateRollUp, type Change } from "@/node/model/db_model/user_domain_model/StateRollUp";

export type UserTablesHost = {
  /** The store of the account and company that are signed in at the moment of the call. */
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
  /**
   * The same tables for a task of several steps. They stay those of whoever is signed in now: when somebody else is by the
   * next step, it fails instead of writing into the other's store.
   */
  readonly bind: () => Promise<UserTables>;
};

/** The tables of the per-account store. Each call asks for the store of that moment. */
export function createUserTables({ store, member, broadcast }: UserTablesHost): UserTables {
  const rollUps = new WeakMap<SQLiteHelper, StateRollUp>();

  function startRollUp(of: SQLiteHelper, changes: readonly Change[]): void {
    const rollUp =
      rollUps.get(of) ??
      new StateRollUp(
        createFor(async () => of),
        broadcast,
      );
    rollUps.set(of, rollUp);
    of.whenStored(() => void rollUp.start(changes));
  }

  function createFor(getStore: () => Promise<SQLiteHelper>): UserTables {
    const rooms = new RoomItemController(getStore, member);
    return {
      rooms,
      files: new FileItemController(getStore, member, rooms, startRollUp),
      corps: new CorpItemController(getStore, member),
      recentFiles: new RecentFileItemController(getStore),
      async bind() {
        const bound = await getStore();
        return createFor(async () => bound);
      },
    };
  }

  return createFor(store);
}
