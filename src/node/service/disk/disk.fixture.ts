import { FileUtils } from "@/node/service/disk/FileUtils";

const nobodyWatches = {
  addFileToWhiteList: () => {},
  deleteWhiteList: () => {},
  addFileToWhiteListRecursively: () => {},
  noteMarked: () => {},
};

/** The door to a drive folder that nobody watches. */
export const openTestDisk = (getDriveRoot: () => string, checksum?: FileUtils["checksum"]): FileUtils =>
  new FileUtils(getDriveRoot, { hideFile: () => {} }, nobodyWatches, checksum);
