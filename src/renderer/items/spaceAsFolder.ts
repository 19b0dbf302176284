/*
 * Dresses a space up as a directory row, so that lists of folders can show it like the others. The
 * space's id serves as file, space and father id alike.
 */
import type { FileRow } from "@/common/contract/fileRow";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FileType } from "@/renderer/items/DriveConstants";
import { formatFile } from "@/renderer/items/formatFile";

/** A whole space where folders are listed. */
export const spaceAsFolder = ({ id, name }: Pick<SpaceItem, "id" | "name">): UIFileItem =>
  formatFile({ file_id: id, space_id: id, father_id: id, name, file_type: FileType.kEntryDir } as FileRow, {
    disableRelativePath: true,
  });

/**
 * A folder deeper in the space has an id of its own, which differs from that of its top.
 */
export const isWholeSpace = ({ id, topId }: Pick<UIFileItem, "id" | "topId">): boolean => id === topId;
