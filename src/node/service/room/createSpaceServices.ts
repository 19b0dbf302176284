/*
 * Wires the space services of one sign-in together and returns them by name. The mirror, which
 * writes spaces to the store and has their folders follow, is handed to the room manager alone.
 * What the mirror and the room manager notice leaves through `events`, so neither has to know who
 * listens.
 */
import type { EventCenter } from "@/node/lib/serviceEvents";
import { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { SignIn } from "@/node/service/login/SignIn";
import { ListedFiles } from "@/node/service/recent/ListedFiles";
import { RecentFileManager } from "@/node/service/recent/RecentFileManager";
import { RoomManager } from "@/node/service/room/RoomManager";
import { SpaceFolders } from "@/node/service/room/SpaceFolders";
import { SpaceMirror } from "@/node/service/room/SpaceMirror";
import { ShareManager } from "@/node/service/share/ShareManager";
import { StarFileListFetcher } from "@/node/service/star/StarFileListFetcher";

/** Spaces, and what members may do and have done with the files in them. */
export function createSpaceServices(
  signIn: SignIn,
  disk: FileUtils,
  events: EventCenter,
  /** `folder` holds files of a space that is gone, which never went up. */
  tellOfLostSpace: (folder: string) => void,
) {
  // `tellOfLostSpace` becomes the mirror's `tellOfUnsent`: it gets the path where a folder ended
  // up, and only if something in it differs from the known copies.
  const mirror = new SpaceMirror(
    signIn,
    new SpaceFolders(disk, signIn.tables),
    (spaceId) => events.emit("SPACE_RIGHT_GROWN", spaceId),
    tellOfLostSpace,
  );
  // Recent and starred files share this one, so both build their items the same way.
  const listedFiles = new ListedFiles(signIn.tables, new FileItemBuilder(signIn, signIn.tables));
  return {
    RoomManager: new RoomManager(signIn, mirror, (isFromStore) => events.emit("SPACES_LISTED", isFromStore)),
    FileAuthManager: new FileAuthManager(signIn),
    ShareManager: new ShareManager(signIn),
    RecentFileManager: new RecentFileManager(signIn, listedFiles),
    StarFileListFetcher: new StarFileListFetcher(signIn, listedFiles),
  };
}
