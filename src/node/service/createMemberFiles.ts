/*
 * Puts together all that handles one member's files and ties it to the sign-in. The order of
 * building follows the needs: events and disk, the local copies, the watch on the server, lists,
 * transfers, file services, operations and at last the sync drive. Each part is given those made
 * before it, so they share one disk, one set of missions and one event emitter. What has to be
 * stopped is registered with the sign-in right after it is made.
 */
import type { EventCenter } from "@/node/lib/serviceEvents";
import { createDrive } from "@/node/service/sync/createDrive";
import { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import { createFileServices } from "@/node/service/file/createFileServices";
import { createFileLists } from "@/node/service/filelist/createFileLists";
import { createLocalFiles } from "@/node/service/copies/createLocalFiles";
import { FileEvents } from "@/node/service/copies/FileEvents";
import { DriveWhiteListManager } from "@/node/service/disk/DriveWhiteListManager";
import { FileUtils, pathBelow } from "@/node/service/disk/FileUtils";
import type { SignIn } from "@/node/service/login/SignIn";
import { createOperations } from "@/node/service/operation/createOperations";
import { createSpaceServices } from "@/node/service/room/createSpaceServices";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import { ServerWatch } from "@/node/service/status/ServerWatch";
import { ConnectionRetries } from "@/node/service/transfer/ConnectionRetries";
import { createTransferServices, type TransferParts } from "@/node/service/createTransferServices";
import { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import { waitingTimes } from "@/node/lib/waitingTimes";

/**
 * How long the probe of the server may wait for an answer.
 */
const longestAnswerMs = 5_000;

type Parts = Omit<TransferParts, "local" | "fileEvents" | "lists" | "recent"> & {
  readonly events: EventCenter;
  readonly shell: Pick<ShellManager, "hideFile" | "openFile">;
  /** The system's file browser shows the drive folder's state anew. */
  readonly refreshFinderSync: () => void;
  /**
   * Lets a caller put other waiting times in place of the usual ones.
   */
  readonly times?: typeof waitingTimes;
};

/**
 * A member's files, here and on the server: the drive folder, transfers, lists, changes on the server, and the sync drive, which keeps
 * the folder in step once somebody starts it. They end with the sign-in, in the opposite order, and still have its tables while they stop.
 */
export function createMemberFiles(signIn: SignIn, parts: Parts) {
  const { broadcast, events, invokeShell, times = waitingTimes } = parts;
  // Comes before the white list, whose callback emits on it.
  const fileEvents = new FileEvents();
  const whiteList = new DriveWhiteListManager(times.whiteListMs, (...places) => fileEvents.emit("PLACES_DOUBTED", ...places));
  // The root is given as a function, so the disk doesn't hold on to the path that was valid when
  // it was built.
  const disk = new FileUtils(() => signIn.driveRoot, parts.shell, whiteList);
  const local = createLocalFiles(signIn, disk, broadcast);
  // Registered first and therefore run last, so the parts stopped before it can still use the
  // disk. The copies are closed once the disk has finished.
  signIn.onEnd(() => disk.close().then(() => local.copies.close()));
  const boxes = new DriveBoxes(invokeShell, local.privateFolder);
  // Probes whether the server itself answers. Address and certificate are asked for each time, and
  // the end of the sign-in aborts a probe under way.
  const server = new ServerWatch(events, async () => {
    const { url, cacertPath: authorityFile } = await parts.getServer();
    const { status } = await parts.road.read(url, { authorityFile, timeoutMs: longestAnswerMs, signal: signIn.signal });
    // A 503 comes from something in front of the server and counts as a failure. Any status
    // outside 502 to 504, even a 404 or 500, lets the probe succeed.
    if (status >= 502 && status <= 504) throw new Error("a gateway answers in its place");
  });
  signIn.onEnd(() => server.stop());
  const spaces = createSpaceServices(signIn, disk, events, (folder) => boxes.showForLostSpace(folder));
  const lists = createFileLists(signIn, { ...local, events, fileEvents, broadcast, times });
  const { request } = lists;
  // `parts` is spread first, so the entries named after it win over any of the same name.
  const transfers = createTransferServices(signIn, {
    ...parts,
    local,
    fileEvents,
    lists: request,
    recent: spaces.RecentFileManager,
  });
  const { MissionManager: missions } = transfers;
  // Asks the disk for its root at each call, so the answer follows the folder that is in use at
  // the time.
  const isInDrive = (path: string): boolean => pathBelow(disk.getDriveRoot(), path) !== undefined;
  // `listen` returns the function that ends the listening, and that is what gets registered.
  signIn.onEnd(new ConnectionRetries({ missions, server, isInDrive }).listen());
  const restarter = new UploadRestarter(signIn.tables.files, disk, local.tree, missions);

  // Used for the file services and again for the sync drive, so that both work with the same
  // missions and the same restarter.
  const fileParts = { ...parts, local, fileEvents, missions, restarter };
  const { initiator, services: files } = createFileServices(signIn, {
    ...fileParts,
    lists,
    // Tells the pages to load a list again, without waiting for them.
    reloadLists: (fileId) => void invokeShell("mainService.broadcast", ["file_reloadFilelist", fileId]),
  });
  // The sync drive gets this set, which doesn't yet include the operation manager and MoveCompat;
  // they join in the returned object.
  const services = { ...spaces, ...lists.services, ...transfers, ...files };
  const { FileOperator: operator } = files;
  const FileOperationManager = createOperations(signIn, {
    missions,
    request,
    initiator,
    operator,
    boxes,
    events,
    server,
    broadcast,
    isInDrive,
  });
  const driveManager = createDrive(signIn, { ...fileParts, request, initiator, services, whiteList, boxes, times });
  // Of the handlers registered in this function this is the last, so the drive stops first, while
  // transfers, server watch and disk are still there for it.
  signIn.onEnd(() => driveManager.stop());

  return {
    disk,
    local,
    lists,
    driveManager,
    services: {
      ...services,
      FileOperationManager,
      MoveCompat: local.moveCompat,
    },
  };
}
