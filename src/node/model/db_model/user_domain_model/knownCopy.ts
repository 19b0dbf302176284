import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";

/** What the sync drive has to know of files and folders on this machine that the member has changed. */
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

/**
 * What shows whether copies have changed, as the store packs it: texts travel to a thread at little cost. Of 100,000 copies hardly one has
 * changed, and records of them would take longer than reading the disk.
 */
export type PackedCopies = { readonly paths: string; readonly facts: string };

const factColumns = ["file_type", "statIno", "baseSize", "localBaseMTime"] as const;
export type CopyFacts = Readonly<Record<(typeof factColumns)[number], string>>;

/** No path has it. */
const separator = "\0";

/** `from` chooses rows of table `File`. `last` is the last of their places, and `count` their number. */
export const packingText = (from: string): string =>
  `select group_concat(diskPath, char(0)) as paths, group_concat(${factColumns.join("||' '||")}, char(0)) as facts,
    max(diskPath) as last, count(*) as count from (select diskPath, ${factColumns.join()} from File ${from})`;

/** The facts of each copy by its `diskPath`, for `readFacts`. */
export function unpackCopies(packed: readonly PackedCopies[]): Map<string, string> {
  const found = new Map<string, string>();
  for (const { paths, facts } of packed) {
    const list = facts.split(separator);
    for (const [at, path] of paths.split(separator).entries()) found.set(path, list[at]!);
  }
  return found;
}

export function readFacts(text: string): CopyFacts {
  const [file_type = "", statIno = "", baseSize = "", localBaseMTime = ""] = text.split(" ");
  return { file_type, statIno, baseSize, localBaseMTime };
}
