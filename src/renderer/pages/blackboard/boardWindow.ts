/*
 * Builds the one object that the parts of the board window share: a store, two event buses, the
 * notice center, the host utilities and the actions that work on them. Components get it by
 * injection through useBoardWindow, which wraps both buses so that listeners end with the
 * component.
 */
import { getCurrentInstance, inject, onScopeDispose, type InjectionKey } from "vue";
import { Cleanup } from "@/common/cleanup";
import { Events } from "@/common/events";
import { createBoardLists } from "@/renderer/pages/blackboard/boardLists";
import { createBoardStore, type BoardStore } from "@/renderer/pages/blackboard/boardStore";
import type { BoardEvents, TaskBusEvents } from "@/renderer/pages/blackboard/boardEvents";
import { createHostUtils, type HostRoad, type HostUtils } from "@/renderer/pages/blackboard/hostUtils";
import { createLatestPosts } from "@/renderer/pages/blackboard/latestPosts";
import { NoticeCenter } from "@/renderer/pages/blackboard/notices/noticeCenter";
import { createPeople } from "@/renderer/pages/blackboard/people";
import { createSharedLinks } from "@/renderer/pages/blackboard/sharedLinks";
import { createUnreadCounts } from "@/renderer/pages/blackboard/unreadCounts";
import type { Platform } from "@/renderer/platform/platform";

type Emitter<Table extends { [Name in keyof Table]: (...args: never[]) => unknown }> = Pick<
  Events<Table>,
  "on" | "once" | "emit"
>;

/** What the board window offers to all its parts. */
export type BoardWindow = {
  readonly store: BoardStore;
  readonly $bus: Emitter<BoardEvents>;
  readonly taskEventBus: Emitter<TaskBusEvents>;
  readonly noticeCenter: NoticeCenter;
  readonly $utils: HostUtils;
  readonly actions: BoardActions;
};
type BoardActions = ReturnType<typeof createActions>;

export const boardWindowKey: InjectionKey<BoardWindow> = Symbol("boardWindow");

export function createBoardWindow(platform: HostRoad, reconnect: () => void): BoardWindow {
  const { Api } = platform;
  const store = createBoardStore();
  const $bus = new Events<BoardEvents>();
  // Notices leave through the same $bus that the parts listen to. The online state is read from
  // the store at each call, so it is never a stale copy.
  const noticeCenter = new NoticeCenter({
    emit: (type, notice) => $bus.emit(type, notice),
    isOnline: () => store.state.blackboard.onLine,
    reconnect,
  });
  const $utils = createHostUtils(platform);
  return {
    store,
    $bus,
    taskEventBus: new Events<TaskBusEvents>(),
    noticeCenter,
    $utils,
    actions: createActions(store, $bus, Api),
  };
}

/** What changes the store and takes time, or tells others. */
function createActions(store: BoardStore, $bus: Events<BoardEvents>, Api: Platform["Api"]) {
  return {
    ...createBoardLists(store, Api),
    ...createLatestPosts($bus, Api),
    ...createPeople(store, Api),
    ...createSharedLinks($bus, Api),
    ...createUnreadCounts(store, Api),
    /** The member's own switches: those of each board, and the experimental ones. */
    async updateUserConfig(): Promise<void> {
      // An empty answer leaves config undefined, and the switches already in the store stay.
      const { config } = (await Api.getBBUserConfig()) ?? {};
      if (!config) return;
      store.commit("setBlackboardUserConfig", config.configs);
      store.commit("setLabSwitch", config.lab);
    },
    removeBlackboardFromList(board: { readonly id: string; readonly delOrArchived: boolean }): void {
      // The commit comes before the event, so whoever hears it finds the board already gone from
      // the list. A list read under way sees this commit too and leaves the board out of its
      // result.
      store.commit("dropBlackboard", board);
      $bus.emit("BLACKBOARD_DELETE", { id: board.id, hasDelete: board.delOrArchived });
    },
  };
}

/** For one component: what that listens to ends with it. */
export function useBoardWindow(): BoardWindow {
  // Fails at once where no board window was provided, rather than later at the first use of a
  // missing store.
  const found = inject(boardWindowKey);
  if (!found) throw new Error("only the board window has this");
  const cleanup = new Cleanup();
  // Without a component instance no cleanup is registered, and a listener stays until the undo
  // returned by on or once is called.
  if (getCurrentInstance()) onScopeDispose(() => cleanup.run());
  // Only the buses are replaced, by new wrappers for each call; store, noticeCenter, $utils and
  // actions remain the shared ones.
  return { ...found, $bus: untilTheEnd(found.$bus, cleanup), taskEventBus: untilTheEnd(found.taskEventBus, cleanup) };
}

function untilTheEnd<Table extends { [Name in keyof Table]: (...args: never[]) => unknown }>(
  bus: Emitter<Table>,
  cleanup: Cleanup,
): Emitter<Table> {
  return {
    on(name, handler) {
      // The handler sits on the shared bus itself. Its undo is kept for the cleanup and also
      // returned, so that the caller can stop listening sooner.
      const undo = bus.on(name, handler);
      cleanup.add(undo);
      return undo;
    },
    once(name, handler) {
      const undo = bus.once(name, handler);
      cleanup.add(undo);
      return undo;
    },
    // Passes straight to the shared bus, so handlers registered by other components hear it as
    // well.
    emit: (name, ...args) => bus.emit(name, ...args),
  };
}
