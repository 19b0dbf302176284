import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";

/** What the sync drive has to know of files and folders on this machine, to see whether the member has changed them. */
export const copyColumns = [
  "local_id",
  "file_id",
  "file_type",
  "file_status",
  "diskPath",
  "statIno",
  "baseSize",
  "localBaseMTime",
] as const;

export type KnownCopy = Pick<FileItem, (typeof copyColumns)[number]> & { readonly local_id: number };

/** Copies as the store packs them: one text for all, which travels to a thread at no cost. */
export function unpackCopies(text: string): KnownCopy[] {
  const rows = JSON.parse(text) as ReadonlyArray<readonly (string | number)[]>;
  return rows.map(
    ([local_id, file_id, file_type, file_status, diskPath, statIno, baseSize, localBaseMTime]) =>
      ({
        local_id,
        file_id,
        file_type,
        file_status,
        diskPath,
        statIno,
        baseSize,
        localBaseMTime,
      }) as KnownCopy,
  );
}
