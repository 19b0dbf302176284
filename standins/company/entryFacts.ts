import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import type { EntryFacts, Space } from "./space";

/** What the client tells folders and files apart by. */
export const entryId = (space: Space, isFolder: boolean, id: bigint | string): string =>
  `${space.id}_${isFolder ? "d" : "f"}.${id}`;

/** The first content of a file. */
export const storeIdOf = (id: string): string => `store.${id.slice(id.lastIndexOf(".") + 1)}`;

/** Kinds of online documents, each with what its document ids have before and behind their number. */
export const documentKinds: ReadonlyArray<readonly [kind: number, idStart: string, idEnd?: string]> = [
  [EntryType.kEntryWordV2, "w2_"],
  [EntryType.kEntryExcelV2, "e2_"],
  [EntryType.kEntryCollectTable, "c2_"],
  [EntryType.kEntryWordV1, "", "_hx"],
  [EntryType.kEntryExcelV1, "", "_hx"],
];

export function documentIdOf(kind: number, id: bigint | string): string {
  const [, start = "", end = ""] = documentKinds.find(([known]) => known === kind) ?? [];
  return `${start}${id}${end}`;
}

/** The folders that everybody's personal space begins with: for new online documents, and for files that go after a while. */
export const ownFolders = { documents: "1", filehub: "2" } as const;

export const factsOf = (name: string, kind: number, creator: bigint, createdAtS: number, docId = ""): EntryFacts => ({
  kind,
  name,
  creator,
  createdAtS,
  editor: creator,
  changedAtS: createdAtS,
  sizeBytes: 0,
  storeId: "",
  docId,
});
