import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { SourceState } from "@/node/service/transfer/engines";

/** What transfers need of the drive folder's files. */
export type DriveFiles = {
  /** Where a row belongs. */
  localPath(place: { readonly drivePath: string }): string;
  /** Where its copy lies; empty when there is none. */
  copyPath(row: FileItem): string;
  exists(path: string): Promise<boolean>;
  findFreePath(path: string): Promise<string>;
  /** Under the first free name like that one; answers it. */
  giveFreely(file: string, path: string): Promise<string>;
  /** False when something stands there. */
  readonly taken: { give(file: string, to: string): Promise<boolean> };
};

/** The way of a finished file into the drive folder. */
export type PlaceCopy = {
  place(row: FileItem, file: string, travelled?: SourceState): Promise<{ readonly hasCopy: boolean }>;
};
