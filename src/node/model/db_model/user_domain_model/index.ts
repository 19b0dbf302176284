/*
 * Builds the controllers of one member's store and connects them. A change to files is held back
 * until it is stored; then the roll-up of the marks above those files is started, if the change
 * asks for it, and the `FILES` event goes out. The roll-up works on the same files, spaces and
 * companies, and shares the `states` events with whoever holds the returned tables.
 */
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Events } from "@/common/events";
import { BegunDownloadController } from "@/node/model/db_model/user_domain_model/BegunDownloadController";
import { BegunUploadController } from "@/node/model/db_model/user_domain_model/BegunUploadController";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { CorpItemController } from "@/node/model/db_model/user_domain_model/CorpItemController";
import { DisclosureAnswerController } from "@/node/model/db_model/user_domain_model/DisclosureAnswerController";
import { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { FileSearches } from "@/node/model/db_model/user_domain_model/FileSearches";
import { FolderReplacementController } from "@/node/model/db_model/user_domain_model/FolderReplacementController";
import { LeftPlaceController } from "@/node/model/db_model/user_domain_model/LeftPlaceController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { RecentFileItemController } from "@/node/model/db_model/user_domain_model/RecentFileItemController";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import { StateRollUp } from "@/node/model/db_model/user_domain_model/StateRollUp";

type UserTablesHost = {
  /**
   * A function and not an opened store: it is handed on to the controllers as it is, and nothing
   * in `createUserTables` calls it.
   */
  readonly store: () => Promise<SQLiteHelper>;
  readonly member: Member;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/** States that everybody can read by now. */
type StateEvents = {
  /** By the keys of their rows, which may be gone. */
  FILES: (localIds: readonly number[]) => void;
  /**
   * This event and the next are not emitted in this module; the roll-up is given the same
   * `states`.
   */
  SPACE: (space: RoomItem) => void;
  COMPANY: (company: CorpItem) => void;
};

export type UserTables = {
  readonly files: FileItemController;
  readonly rooms: RoomItemController;
  readonly corps: CorpItemController;
  readonly recentFiles: RecentFileItemController;
  readonly folderReplacements: FolderReplacementController;
  readonly begunUploads: BegunUploadController;
  readonly begunDownloads: BegunDownloadController;
  readonly leftPlaces: LeftPlaceController;
  readonly disclosureAnswers: DisclosureAnswerController;
  readonly searches: FileSearches;
  readonly states: Events<StateEvents>;
  /** Completes when the marks of folders, spaces and companies fit the files that were written before. */
  readonly settle: () => Promise<void>;
  /** For a start: a process that was killed may have written files, and not the marks of what is above them. */
  readonly markAnew: () => Promise<void>;
};

/** The tables of one member's store. */
export function createUserTables({ store, member, broadcast }: UserTablesHost): UserTables {
  // One object for both sides: what is emitted below and what the roll-up emits reach the same
  // listeners.
  const states = new Events<StateEvents>();
  const rooms = new RoomItemController(store, member);
  const corps = new CorpItemController(store, member);
  // The callback names `rollUp`, which is declared only further down and itself needs `files`.
  // That works as long as no change is reported while the controller is being constructed; until
  // `rollUp` has its value, reading it throws.
  const files: FileItemController = new FileItemController(store, member, rooms, (of, changes, isRolledUp) =>
    of.whenStored(() => {
      // Not awaited, so listeners to `FILES` may run before the marks of folders, spaces and
      // companies fit. Whoever needs those waits for `settle`.
      if (isRolledUp) void rollUp.start(changes);
      // Changes without a `local_id` are left out: 4, undefined and 7 are told as 4 and 7. The
      // event goes out even if that leaves an empty list.
      states.emit(
        "FILES",
        changes.flatMap(({ local_id }) => local_id ?? []),
      );
    }),
  );
  const rollUp = new StateRollUp({ files, rooms, corps, states }, broadcast);
  return {
    files,
    rooms,
    corps,
    recentFiles: new RecentFileItemController(store),
    folderReplacements: new FolderReplacementController(store),
    begunUploads: new BegunUploadController(store, member, files),
    begunDownloads: new BegunDownloadController(store, member),
    leftPlaces: new LeftPlaceController(store),
    disclosureAnswers: new DisclosureAnswerController(store),
    searches: new FileSearches(store),
    states,
    // An empty list brings no files of its own. The waiting rests on `start` completing only after
    // the runs that were begun before it.
    settle: () => rollUp.start([]),
    // Takes no list of changes, because after a kill nothing in memory tells which files were
    // written.
    markAnew: () => rollUp.startAll(),
  };
}
