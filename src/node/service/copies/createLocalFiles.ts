/*
 * Builds the services that work on the drive folder and hands them out as one object, joined by
 * one disk, one tree and one event store.
 */
import type { SseMessage } from "@/common/contract/sseMessages";
import type { SignIn } from "@/node/service/login/SignIn";
import { WatchEventStore } from "@/node/service/copies/WatchEventStore";
import { DriveTree } from "@/node/service/copies/DriveTree";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { LocalCopies } from "@/node/service/copies/LocalCopies";
import { MoveCompat } from "@/node/service/copies/MoveCompat";
import { OwnFolders } from "@/node/service/copies/OwnFolders";
import { PathBuilder } from "@/node/service/copies/PathBuilder";

export type LocalFiles = ReturnType<typeof createLocalFiles>;

/** What brings the drive folder and the rows of files in step. */
export function createLocalFiles(
  signIn: Pick<SignIn, "tables" | "nickname"> & Partial<Pick<SignIn, "signal">>,
  disk: FileUtils,
  broadcast: (message: SseMessage) => void,
) {
  const { files, rooms } = signIn.tables;
  // The marks live in this object's memory alone, so `paths` and the callers must get the same
  // one: a second store would know none of them.
  const watchEvents = new WatchEventStore();
  const folders = new OwnFolders(signIn.tables, disk);
  // Asked by space id. A space without a row counts as not elsewhere.
  const tree = new DriveTree(disk, files, async (spaceId) => {
    const room = await rooms.getRoomByRoomId(spaceId);
    return room !== null && folders.isElsewhere(room);
  });
  // Made before the result, which takes `sentFiles` and `privateFolder` from it.
  const copies = new LocalCopies(disk, files, tree, signIn);
  return {
    disk,
    tree,
    copies,
    sentFiles: copies.sent,
    privateFolder: copies.privateFolder,
    watchEvents,
    moveCompat: new MoveCompat(disk, files),
    paths: new PathBuilder({ files, disk, tree, copies, watchEvents, broadcast }),
  };
}
