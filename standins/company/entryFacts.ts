import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import type { DocumentKind } from "@/common/wire/documents";
import type { EntryFacts, Space } from "./space";

const idLetters: Readonly<Record<number, string>> = {
  [EntryType.kEntryWordV1]: "w",
  [EntryType.kEntryWordV2]: "w",
  [EntryType.kEntryExcelV1]: "e",
  [EntryType.kEntryExcelV2]: "e",
  [EntryType.kEntryCollectTable]: "c",
  [EntryType.kEntryLinkWordV1]: "lw",
  [EntryType.kEntryLinkWordV2]: "lw",
  [EntryType.kEntryLinkExcelV1]: "le",
  [EntryType.kEntryLinkExcelV2]: "le",
  [EntryType.kEntryCollectTableV2]: "lc",
};

/** What the client tells folders, files and documents apart by. */
export const entryId = (space: Space, kind: number, id: bigint | string): string =>
  `${space.id}_${kind === EntryType.kEntryDir ? "d" : (idLetters[kind] ?? "f")}.${id}`;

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

/** What a further place of a document is, by the kind of the document. */
const linkKinds: Readonly<Record<number, number>> = {
  [EntryType.kEntryWordV1]: EntryType.kEntryLinkWordV1,
  [EntryType.kEntryExcelV1]: EntryType.kEntryLinkExcelV1,
  [EntryType.kEntryWordV2]: EntryType.kEntryLinkWordV2,
  [EntryType.kEntryExcelV2]: EntryType.kEntryLinkExcelV2,
  [EntryType.kEntryCollectTable]: EntryType.kEntryCollectTableV2,
};

export const linkKindOf = (kind: number): number => linkKinds[kind] ?? kind;

/** Of a document or a further place of one; nothing for files and folders. */
export function kindOfEntry(kind: number): DocumentKind | undefined {
  return { w: "word", e: "excel", c: "form" }[idLetters[kind]?.at(-1) ?? ""] as DocumentKind | undefined;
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
