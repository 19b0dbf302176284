import { VersionState } from "@/common/constants/fileItem";

/**
 * What was known of a copy in a drive folder that is not there at the moment: its disk is away, or another one is in its place. When it
 * comes back, the member's edits and those of colleagues are told apart by this. A space's own folder has a row, too, by the space's id, and
 * the company one by its own, with `driveCount` as `baseSize`.
 */
export class AwayCopy {
  id?: number = undefined;
  /** Of the drive folder. */
  driveMark = "";
  corpId = "";
  file_id = "";
  space_id = "";
  father_id = "";
  name = "";
  file_type = 0;
  store_id = "";
  size = "";
  md5 = "";
  corpName = "";
  roomName = "";
  indexedDriveRoomName = "";
  relativePath = "";
  relativeIds = "";
  diskPath = "";
  statIno = "";
  localBaseMTime = "";
  baseSize = "";
  baseMD5 = "";
  baseStoreId = "";
  versionState: number = VersionState.Synced_UpToDate;
}
