/*
 * Carries out what members do with files, as changes to the entries of a space. A request names
 * its target or entry by id; the company turns that into a `Place` or `Entry` when asked with an
 * operation code, and only then are children, facts or deletions changed. `note` comes after the
 * change, because the notice reads id, folder and name from the entry as it then stands. Entries
 * that go together share one `Deletion` object, and `restore` and `purge` rely on that. An online
 * document can have several entries with one `docId`, so some changes go to all its holders.
 */
import { Vldiskfilecomm_EntryType as EntryType, Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { NoticeType } from "@/common/wire/notices";
import { OperationCodes as codes, SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { isList, type Company } from "./company";
import type { Member } from "./directory";
import { documentIdOf, entryId, factsOf, linkKindOf, storeIdOf } from "./entryFacts";
import { freeName, longestName, splitName } from "./names";
import { tell } from "./news";
import { Refusal } from "./refusal";
import { nowS, Space, treeOf, type Access, type Deletion, type Entry, type Place, type Version } from "./space";

export type Target = { readonly spaceId: string; readonly folderId: string };

/**
 * Further places of documents count too. A kind that `documentKinds` does not list still gets a
 * document id, which is then the bare number.
 */
const isDocument = (kind: number): boolean => kind !== EntryType.kEntryDir && kind !== EntryType.kEntryFile;

/**
 * An operation without a line here, such as `kOpUpdate`, goes out as `fileUpdated`.
 */
const noticeTypes: Readonly<Record<number, number>> = {
  [OpType.kOpUpload]: NoticeType.fileUploaded,
  [OpType.kOpCreate]: NoticeType.fileUploaded,
  [OpType.kOpCopy]: NoticeType.fileCopied,
  [OpType.kOpLink]: NoticeType.fileCopied,
  [OpType.kOpMove]: NoticeType.fileMoved,
  [OpType.kOpRename]: NoticeType.fileRenamed,
  [OpType.kOpDelete]: NoticeType.fileDeleted,
  [OpType.kOpRestore]: NoticeType.fileRestored,
};

/** What gives a document a place or takes it. */
const placings: readonly number[] = [
  OpType.kOpCreate,
  OpType.kOpCopy,
  OpType.kOpLink,
  OpType.kOpMove,
  OpType.kOpDelete,
  OpType.kOpRestore,
];

/** What members do with files: one way for every request, which asks for their rights first. */
export class FileChanges {
  constructor(private readonly company: Company) {}

  /**
   * One number serves for all ids of a new entry. With id 5 in space 9, a `kEntryWordV2` becomes
   * entry "9_w.5" with document "w2_5", and a plain file becomes "9_f.5" with content "store.5".
   */
  create(by: Member, { spaceId, folderId }: Target, name: string, kind: number, sizeBytes = 0, id = this.company.newId()): Entry {
    const place = this.company.placeFor(by, spaceId, folderId, codes.kOperation_SpaceCreateObj);
    const facts = factsOf(freeNameIn(place, name), kind, by.vid, nowS(), isDocument(kind) ? documentIdOf(kind, id) : "");
    const entry = this.add(place, { ...facts, sizeBytes, storeId: kind === EntryType.kEntryFile ? storeIdOf(id) : "" }, id);
    // First: lists hear of the places of what they hold.
    if (facts.docId) for (const list of [SpaceType.spaceDocCreate, SpaceType.spaceDocOpen]) this.list(by, list, entry);
    this.note(kind === EntryType.kEntryFile ? OpType.kOpUpload : OpType.kOpCreate, by, entry);
    return entry;
  }

  /** A file with bytes that are in storage already. */
  upload(by: Member, { spaceId, folderId }: Target, name: string, version: Version): Entry {
    return this.addFile(by, this.company.placeFor(by, spaceId, folderId, codes.kOperation_SpaceUploadObj), name, version);
  }

  /** Made from another version than the present one, it becomes a file beside that, for the same people. */
  update(by: Member, id: string, name: string, version: Version, madeFrom: string): { file: Entry; conflict?: Entry } {
    // `name` counts only when the versions conflict; an ordinary update leaves the entry's name
    // alone.
    const entry = this.company.entryFor(by, id, codes.kOperation_SpaceUploadObj);
    // `madeFrom` is the store id that the member's version was based on. If the entry holds
    // "store.8" by now and `madeFrom` is "store.5", the entry stays untouched and the new bytes
    // get an entry of their own in the same folder.
    if (entry.facts.storeId !== madeFrom)
      return { file: this.addFile(by, entry.place, name, version, entry.access), conflict: entry };
    // The present version has to be kept before the next line overwrites its store id and size.
    entry.earlier.push(entry.version);
    Object.assign(entry.facts, { storeId: version.storeId, sizeBytes: version.sizeBytes });
    this.change(OpType.kOpUpdate, by, entry);
    return { file: entry };
  }

  /** Another place for an online document, or a copy of a file that was shared. */
  link(by: Member, entry: Entry, { spaceId, folderId }: Target): Entry {
    const place = this.company.placeFor(by, spaceId, folderId, codes.kOperation_SpaceCreateObj);
    // A `kEntryWordV2` becomes a `kEntryLinkWordV2` with the same `docId`. A plain file keeps its
    // kind and its store id, so both entries point to the same bytes.
    return this.give(by, entry, place, linkKindOf(entry.facts.kind));
  }

  rename(by: Member, id: string, name: string): Entry {
    const entry = this.company.entryFor(by, id, codes.kOperation_SpaceObjRename);
    // The entry itself is left out of the taken names, so that "a.txt" can become "A.txt" without
    // a number.
    const free = freeNameIn(entry.place, name, entry);
    // Read before the loop overwrites the old name. `tell` spreads these over its own fields, so
    // the notice carries the old name as `file_name` and the new one as `new_name`.
    const names = { file_name: entry.facts.name, new_name: free };
    // Each holder has its own copy of the facts, so a document's new name must be written to all
    // of them. A file has no `docId` and is changed alone.
    const holders = entry.facts.docId ? this.company.holdersOf(entry.facts.docId) : [entry];
    for (const holder of holders) {
      holder.facts.name = free;
      holder.space.touch(holder);
    }
    this.change(OpType.kOpRename, by, entry, names);
    return entry;
  }

  /** In the order of `ids`. Another space gives them new ids. */
  move(by: Member, ids: readonly string[], target: Target, replaces = false): Entry[] {
    const place = this.company.placeFor(by, target.spaceId, target.folderId, codes.kOperation_SpaceObjPaste);
    // Every entry is looked up and checked before the first one moves, so a refusal in these
    // checks leaves all of them where they were.
    const entries = ids.map((id) => this.company.entryFor(by, id, codes.kOperation_SpaceObjMove));
    for (const entry of entries) {
      if (isWithin(place, entry)) throw new Refusal(DriveResult.notAllowed, "a folder does not go into itself");
      this.demandAllBelow(by, entry, codes.kOperation_SpaceObjMove);
    }
    return entries.map((entry) => {
      if (replaces) this.clear(by, place, entry);
      if (isList(entry.space)) return this.give(by, entry, place, entry.facts.kind); // it stays in the list
      // Taken now, because `relocate` sets another `place` on the same entry.
      const from = { ori_father_id: entry.place.id };
      // Leaving out the entry itself lets it keep its name when it is moved to the folder where it
      // already lies.
      const name = freeNameIn(place, entry.facts.name, entry);
      // Within a space the same object is hung elsewhere and keeps its id. Entry ids begin with
      // the id of their space, so another space needs new entries.
      const moved = entry.space === spaceOf(place) ? this.relocate(entry, place) : this.transplant(by, entry, place);
      moved.facts.name = name;
      // `note` comes after `transplant` has copied the log, so the move is recorded with the new
      // entry. After a change of space the old folder is left out here, and the next line tells it
      // to those who had a right in the old entry.
      this.note(OpType.kOpMove, by, moved, moved === entry ? from : {});
      if (moved !== entry) this.tell(OpType.kOpMove, by, entry, from);
      return moved;
    });
  }

  /** What the member may not copy stays out, with everything below it. */
  copy(by: Member, ids: readonly string[], target: Target, replaces = false): { copies: Entry[]; failed: Entry[] } {
    const place = this.company.placeFor(by, target.spaceId, target.folderId, codes.kOperation_SpaceObjPaste);
    const failed: Entry[] = [];
    const copyInto = (at: Place, entry: Entry, name: string): Entry | undefined => {
      // Unlike `move`, a missing right does not end the request: the entry goes to `failed`, and
      // since its children are not visited, they are not listed there.
      if (!this.company.may(by, entry, codes.kOperation_SpaceObjCopy)) return void failed.push(entry);
      const { kind, sizeBytes, storeId, docId } = entry.facts;
      const below = [...entry.children]; // read first: the copy may go into the folder itself
      const creator = docId ? entry.facts.creator : by.vid; // the document stays the same one
      // Content is not duplicated: the copy refers to the same `storeId` or `docId`. A copied
      // document is thus one more place of it.
      const copy = this.add(at, { ...factsOf(name, kind, creator, nowS(), docId), sizeBytes, storeId });
      // Children keep their names unchecked, because the new folder is empty and their names
      // already differed in the old one.
      for (const child of below) copyInto(copy, child, child.facts.name);
      return copy;
    };
    const copies = ids.flatMap((id) => {
      // Asked without an operation, so that a missing right to copy is found in `copyInto` and
      // reported instead of thrown.
      const entry = this.company.entryFor(by, id);
      if (replaces) this.clear(by, place, entry);
      // Names are sought one copy at a time, after `clear` has made room. Without `replaces`, two
      // files "a.txt" from different folders therefore get different names in the target.
      return copyInto(place, entry, freeNameIn(place, entry.facts.name)) ?? [];
    });
    // Only the topmost copies are noted, not what came along below them.
    for (const copy of copies) this.note(OpType.kOpCopy, by, copy);
    return { copies, failed };
  }

  /**
   * Into the recycle bin. Those that are gone already don't keep the others. The member's own documents are deleted in all their places;
   * others that stand in a list only leave it.
   */
  remove(by: Member, ids: readonly string[]): void {
    const isThere = (entry: Entry | undefined): boolean => entry !== undefined && this.company.sees(by, entry);
    const left = ids.filter((id) => isThere(this.company.entry(id)));
    if (left.length === 0) throw new Refusal(DriveResult.noSuchFile, "none of the files is there");
    const isOnlyListed = ({ space, facts }: Entry): boolean => isList(space) && facts.creator !== by.vid;
    const seen = left.map((id) => this.company.entryFor(by, id));
    const entries = seen.filter((entry) => !isOnlyListed(entry));
    // All rights are asked before anything is deleted, so one forbidden entry stops the whole
    // request.
    for (const entry of entries) {
      this.company.entryFor(by, entry.id, codes.kOperation_SpaceObjDelete);
      this.demandAllBelow(by, entry, codes.kOperation_SpaceObjDelete);
    }
    // `takeAway` without `discard` puts nothing into the bin, so an entry that only leaves a list
    // cannot be restored from there.
    for (const entry of seen.filter(isOnlyListed)) this.takeAway(by, [entry]);
    // An earlier round may have deleted this one already, as when `ids` names a folder and a file
    // in it, or two places of one document.
    for (const entry of entries) if (!entry.deletion) this.discard(by, entry);
  }

  /** Deleted entries that the member may bring back, the newest first. */
  binOf(by: Member): Entry[] {
    const binned = this.company.spacesOf(by).flatMap((space) => [...space.bin]);
    const mine = binned.filter((entry) => this.company.may(by, entry.space, codes.kOperation_SpaceObjRestore));
    return mine.sort((a, b) => (b.deletion?.atS ?? 0) - (a.deletion?.atS ?? 0));
  }

  /**
   * Only the entry that was deleted itself is in the bin. What went with it, such as the files in
   * a folder or a document's other places, is refused here although it has a `deletion`.
   */
  binned(by: Member, id: string, operation: number): Entry {
    const entry = this.company.entry(id);
    if (!entry?.space.bin.has(entry)) throw new Refusal(DriveResult.noSuchFile, `${id} is not in the recycle bin`);
    this.company.spaceFor(by, entry.space.id, operation);
    return entry;
  }

  restore(by: Member, id: string): Entry {
    const entry = this.binned(by, id, codes.kOperation_SpaceObjRestore);
    // Kept in a variable because the loop below removes `deletion` from the entry, while the
    // holders are compared with it.
    const { deletion, facts } = entry;
    entry.space.bin.delete(entry);
    // Compared as an object, not by time: holders come back only if the same `takeAway` removed
    // them. A place that was deleted on another occasion stays deleted.
    const alsoGone = facts.docId ? this.company.everyHolderOf(facts.docId).filter((holder) => holder.deletion === deletion) : [];
    // The entry can be among the holders as well. Without the set it would come up twice, find its
    // own name taken the second time and be numbered.
    for (const one of new Set([entry, ...alsoGone])) {
      const place = restoredTo(one);
      one.facts.name = freeNameIn(place, one.facts.name);
      one.place = place;
      place.children.add(one);
      for (const below of treeOf(one)) {
        delete below.deletion;
        below.space.touch(below);
      }
    }
    this.note(OpType.kOpRestore, by, entry);
    return entry;
  }

  /** Answers how many are gone for good, and how many the member may not delete. */
  purge(by: Member, ids: readonly string[]): { affected: number; refused: number } {
    const binned = ids.map((id) => this.company.entry(id)).filter((entry) => entry?.space.bin.has(entry));
    if (binned.length === 0) throw new Refusal(DriveResult.noSuchFile, "none of them is in the recycle bin");
    let [affected, refused] = [0, 0];
    for (const entry of binned as Entry[]) {
      if (!this.company.may(by, entry.space, codes.kOperation_SpaceObjPerDelete)) {
        refused++;
        continue;
      }
      affected++;
      entry.space.bin.delete(entry);
      // The object is shared, so this one flag makes the deletion final for everything that went
      // together, including what lay below and the other places of a document.
      (entry.deletion as Deletion).isFinal = true;
    }
    return { affected, refused };
  }

  /** Puts an online document into one of the lists that a member has of their own. */
  list(by: Member, type: typeof SpaceType.spaceDocCreate | typeof SpaceType.spaceDocOpen, { facts }: Entry): void {
    const own = this.company.ownSpace(by, type);
    // Looked up by document, so opening one twice refreshes its `openedAtS` and adds no second
    // row.
    const known = [...own.children].find((entry) => entry.facts.docId === facts.docId);
    const listed = known ?? this.add(own, { ...facts });
    listed.markOf(by.vid).openedAtS = nowS();
    own.touch(listed);
  }

  /** One more place for what stays where it is. */
  private give(by: Member, { facts }: Entry, place: Place, kind: number): Entry {
    // The caller chooses the kind: `link` passes the kind of a further place, while `move` out of
    // a list keeps the kind as it is.
    const added = this.add(place, { ...facts, kind, name: freeNameIn(place, facts.name) });
    this.note(OpType.kOpLink, by, added);
    return added;
  }

  private addFile(by: Member, place: Place, name: string, { storeId, sizeBytes }: Version, access?: Access): Entry {
    const facts = factsOf(freeNameIn(place, name), EntryType.kEntryFile, by.vid, nowS());
    const entry = this.add(place, { ...facts, storeId, sizeBytes });
    // Set before `note`, because the notice goes by each member's right in the entry. In a
    // conflict this is the access of the file beside it, and a plain upload passes none.
    entry.access = access;
    this.note(OpType.kOpUpload, by, entry);
    return entry;
  }

  private add(place: Place, facts: Entry["facts"], id = this.company.newId()): Entry {
    const space = spaceOf(place);
    return space.add(entryId(space, facts.kind, id), place, facts);
  }

  /**
   * Used for new content and new names. Moving, deleting and restoring leave `editor` and
   * `changedAtS` alone.
   */
  private change(kind: number, by: Member, entry: Entry, more?: object): void {
    entry.facts.editor = by.vid;
    entry.facts.changedAtS = nowS();
    this.note(kind, by, entry, more);
  }

  /**
   * Renaming and updating are not among the `placings`, since the document lies where it did
   * before; the lists then get no notice of changed places.
   */
  private note(kind: number, by: Member, entry: Entry, more?: object): void {
    entry.space.note(kind, by.vid, entry);
    this.tell(kind, by, entry, more);
    if (entry.facts.docId && placings.includes(kind)) this.tellPlaces(by, entry);
  }

  /** Lists tell where their documents lie: whoever has it in one hears that this has changed. */
  private tellPlaces(by: Member, { facts: { docId } }: Entry): void {
    const lists = this.company.holdersOf(docId).filter(({ space }) => isList(space));
    for (const listed of lists) listed.space.touch(listed);
    for (const [type, notice] of [
      [SpaceType.spaceDocCreate, NoticeType.createdDocumentsChanged],
      [SpaceType.spaceDocOpen, NoticeType.openedDocumentsChanged],
    ] as const) {
      // A list belongs to the creator of its space. Each of the two notices reaches only the
      // owners of lists of its own type, and nobody if there are none.
      const owners = new Set(lists.filter(({ space }) => space.type === type).map(({ space }) => space.creator));
      tell(this.company, { type: notice, by: by.vid, reaches: ({ vid }) => owners.has(vid) });
    }
  }

  private tell(kind: number, { vid }: Member, entry: Entry, more: object = {}): void {
    const { id, place, facts } = entry;
    tell(this.company, {
      type: noticeTypes[kind] ?? NoticeType.fileUpdated,
      by: vid,
      place: entry,
      reaches: (member) =>
        isList(entry.space)
          ? member.vid === entry.space.creator // the document itself may be gone
          : this.company.rightIn(entry, member) !== AuthType.kNoAuth,
      file: { id, father_id: place.id, file_name: facts.name, type: facts.kind, ...more },
    });
  }

  /**
   * Moving and deleting take a folder whole or not at all: a single forbidden file deep inside
   * refuses the request and is named in the refusal.
   */
  private demandAllBelow(by: Member, entry: Entry, operation: number): void {
    for (const below of treeOf(entry))
      if (!this.company.may(by, below, operation))
        throw new Refusal(DriveResult.holdsForbidden, `"${below.facts.name}" is out of reach`);
  }

  private discard(by: Member, entry: Entry): void {
    entry.space.bin.add(entry);
    const { docId, creator, kind } = entry.facts;
    // `linkKindOf` changes only the kinds of original documents. For the creator, a `kEntryWordV2`
    // therefore goes with all its places, while a `kEntryLinkWordV2` maps to itself and goes
    // alone.
    const isTheDocument = docId !== "" && creator === by.vid && linkKindOf(kind) !== kind;
    this.takeAway(by, isTheDocument ? this.company.holdersOf(docId) : [entry]);
  }

  private takeAway(by: Member, entries: readonly Entry[]): void {
    // One object for all entries and everything below them: `restore` recognises by it what
    // belongs together, and `purge` makes it final in one step.
    const deletion = { by: by.vid, atS: nowS(), isFinal: false };
    for (const entry of entries) {
      // Only the folder forgets the entry. `entry.place` stays, so the notice can still name the
      // folder and `restore` can find the way back.
      entry.place.children.delete(entry);
      for (const below of treeOf(entry)) {
        below.deletion = deletion;
        below.space.touch(below);
      }
      this.note(OpType.kOpDelete, by, entry);
    }
  }

  private clear(by: Member, place: Place, entry: Entry): void {
    const inTheWay = [...place.children].find((child) => isSameName(child.facts.name, entry.facts.name));
    // An entry is not in its own way: copied into its own folder with `replaces`, it stays and the
    // copy is numbered.
    if (!inTheWay || inTheWay === entry) return;
    // If folder "a" holds another "a" that is to move up beside it, replacing the outer one would
    // delete the inner one too.
    if (isWithin(entry, inTheWay)) throw new Refusal(DriveResult.notAllowed, "a folder is not replaced by what lies in it");
    this.company.entryFor(by, inTheWay.id, codes.kOperation_SpaceObjDelete);
    this.discard(by, inTheWay);
  }

  private relocate(entry: Entry, place: Place): Entry {
    entry.place.children.delete(entry);
    entry.place = place;
    place.children.add(entry);
    return entry;
  }

  private transplant(by: Member, entry: Entry, place: Place): Entry {
    // The new entry starts with the old name; `move` then gives the topmost one its free name.
    const moved = this.add(place, { ...entry.facts });
    for (const [vid, mark] of entry.marks) moved.marks.set(vid, mark);
    moved.log.push(...entry.log);
    moved.earlier.push(...entry.earlier);
    // Each call removes the child from the very set that is being walked. A `Set` allows this for
    // the current item and skips none.
    for (const child of entry.children) this.transplant(by, child, moved);
    entry.place.children.delete(entry);
    // Final from the start and never put into the bin, so the old id cannot be restored beside the
    // moved entry.
    entry.deletion = { by: by.vid, atS: nowS(), isFinal: true };
    entry.space.touch(entry);
    return moved;
  }
}

const spaceOf = (place: Place): Space => (place instanceof Space ? place : place.space);

/** The space's top when the folder that it lay in is gone. */
export const restoredTo = ({ place, space }: Entry): Place => (place instanceof Space || !place.deletion ? place : space);

/**
 * The folder itself counts as within it. The walk goes up from `place` and ends at the space, so a
 * space's top lies within no folder.
 */
function isWithin(place: Place, folder: Entry): boolean {
  for (let at = place; !(at instanceof Space); at = at.place) if (at === folder) return true;
  return false;
}

const isSameName = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** No two entries of a folder have the same name, letter case aside: the later one is numbered. */
function freeNameIn(place: Place, name: string, own?: Entry): string {
  // Exactly `longestName` characters still pass; an empty name is refused.
  if (name === "" || name.length > longestName) throw new Refusal(DriveResult.notAllowed, `no name for a file: "${name}"`);
  const taken = new Set([...place.children].filter((child) => child !== own).map(({ facts }) => facts.name.toLowerCase()));
  return freeName((wanted) => taken.has(wanted), splitName(name));
}
