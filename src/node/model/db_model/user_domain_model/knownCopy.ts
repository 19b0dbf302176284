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
 * What shows whether copies have changed, as the store packs it: two texts for all travel to a thread at no cost. Of 100,000 copies hardly
 * one has changed, and records of them would take longer than reading the disk.
 */
export type PackedCopies = { readonly paths: string; readonly facts: string };

const factColumns = ["file_type", "statIno", "baseSize", "localBaseMTime"] as const;
export type CopyFacts = Readonly<Record<(typeof factColumns)[number], string>>;

export const packingText = `json_group_array(diskPath) as paths, json_group_array(${factColumns.join("||' '||")}) as facts`;

/** The facts of each copy by its `diskPath`, for `readFacts`. */
export function unpackCopies(packed: readonly PackedCopies[]): Map<string, string> {
  const found = new Map<string, string>();
  for (const { paths, facts } of packed) {
    const list = JSON.parse(facts) as readonly string[];
    for (const [at, path] of (JSON.parse(paths) as readonly string[]).entries()) found.set(path, list[at]!);
  }
  return found;
}

export function readFacts(text: string): CopyFacts {
  const [file_type = "", statIno = "", baseSize = "", localBaseMTime = ""] = text.split(" ");
  return { file_type, statIno, baseSize, localBaseMTime };
}
