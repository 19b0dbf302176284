import { getAttribute, setAttribute } from "fs-xattr";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";

const nameOf = (mark: string): string => `user.com.quorvane.nimbra.${mark}`;

export const EA_KEY_INODE = nameOf("inode");
const fileId = nameOf("fileId");
const reported = nameOf("reported");
const madeInReadOnlyPlace = nameOf("madeInReadOnlyPlace");
const leftBehind = nameOf("leftBehind");

/**
 * Marks that travel with a file, whatever it is called and wherever it is moved. Volumes and files may refuse them: nothing fails without,
 * and where the store knows better it decides.
 */
export const ExtendedAttributeHelper = {
  /** Empty without the mark. */
  async getEa(path: string, key: string): Promise<string> {
    return getAttribute(path, key).then(String, () => "");
  },

  /** The server's id of the file that this is a copy of. */
  getEaFileId(path: string): Promise<string> {
    return this.getEa(path, fileId);
  },

  /** Of the row whose copy it is. */
  async storeFileItemDetailIntoEa(path: string, { file_id, statIno }: Pick<FileItem, "file_id" | "statIno">): Promise<void> {
    await setAttribute(path, fileId, file_id).catch(() => {});
    await setAttribute(path, EA_KEY_INODE, statIno).catch(() => {});
  },

  /** It could only be copied to its new place, because another program has it open. */
  async setEpermFile(path: string): Promise<void> {
    await setAttribute(path, leftBehind, "true").catch(() => {});
  },

  /** The member's, in a place that takes none. They have been told that it stays here. */
  async setReadOnlyFile(path: string): Promise<void> {
    await setAttribute(path, madeInReadOnlyPlace, "true").catch(() => {});
  },

  /** Whether that is still to be said. Not where no mark holds: it would be said at each start. */
  async isUntoldReadOnlyFile(path: string): Promise<boolean> {
    if ((await this.getEa(path, madeInReadOnlyPlace)) === "true") return false;
    return setAttribute(path, madeInReadOnlyPlace, "false").then(
      () => true,
      () => false,
    );
  },

  /** Whether a crash dump has been sent. */
  async isReported(path: string): Promise<boolean> {
    return getAttribute(path, reported).then(
      () => true,
      () => false, // no mark, or a volume that keeps none
    );
  },

  /** Fails where the volume keeps no marks: the dump would be sent again and again. */
  async setReported(path: string): Promise<void> {
    await setAttribute(path, reported, "true");
  },
};
