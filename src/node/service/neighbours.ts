import { Logger } from "@/common/logsink";

/** What the sync drive, the transfers and the plug-in service do for the services here. Each registers its own. */
export type Neighbours = {
  /**
   * Watches the account's drive folder from now on. Called after each sign-in and change of company.
   *
   * What is missing in the folder was deleted by the member only if it is the folder that the rows tell of: the one whose mark,
   * as `PathDamon.openDriveRoot` answers it, was kept when they were written. With another mark, or when there is no folder, its
   * disk may be away: then the rows' states of local copies begin anew, and nothing is deleted on the server.
   */
  "DriveManager.start": () => Promise<void>;
  /** Leaves it alone until the next start: the folder is being moved, or its account has signed out. */
  "DriveManager.stop": () => Promise<void>;
  /** Ends all transfers; their rows show them as failed. */
  "MissionManager.tryToStopAllMissionsAndReset": () => Promise<void>;
  /** Removes what the member has thrown away long ago. Called after each sign-in and change of company. */
  "PrivateTrash.autoClean": () => Promise<void>;
  /** What the program does itself to these paths is no change of the member's. */
  "DriveWhiteListManager.addFileToWhiteList": (...paths: string[]) => void;
  "DriveWhiteListManager.deleteWhiteList": (...paths: string[]) => void;
  /** Once, before an account is restored. */
  "FsHooker.hook": () => void;
  /** Serves the system's file browser and colleagues' machines. Both are called a second after this process listens. */
  "FileExplorerPluginServer.start": () => Promise<void>;
  "P2PServer.start": () => Promise<void>;
};

const log = new Logger("node/service/neighbours");
const registered: Partial<Neighbours> = {};
const skipped = new Set<string>();

export function registerNeighbour<Name extends keyof Neighbours>(name: Name, step: Neighbours[Name]): void {
  registered[name] = step;
}

/** Answers nothing while the neighbour does not exist: the step is skipped, which is logged once. */
export function callNeighbour<Name extends keyof Neighbours>(
  name: Name,
  ...args: Parameters<Neighbours[Name]>
): ReturnType<Neighbours[Name]> | undefined {
  const step = registered[name] as ((...given: typeof args) => ReturnType<Neighbours[Name]>) | undefined;
  if (step) return step(...args);
  if (!skipped.has(name)) log.info(`skipped, nobody does it yet: ${name}`);
  skipped.add(name);
  return undefined;
}
