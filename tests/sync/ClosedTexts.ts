import { readdirSync, readFileSync, statSync, type Dirent } from "node:fs";
import { basename, dirname, join } from "node:path";
import { identityOf } from "@/node/service/disk/Stats";
import type { Company, Member } from "../../standins/company/company";
import { treeOf, type Entry, type Space } from "../../standins/company/space";
import { digestOf } from "./Contents";

/** A file that was closed to the third member, or a folder with all that is in it. */
type Closing = {
  readonly isFolder: boolean;
  /** Somebody has moved something out of it on purpose, or copied it: who reads that is theirs to decide. */
  isOpened: boolean;
};

type Saved = {
  readonly closing: Closing;
  /** When only this tells of the closing: something closed was there before. */
  readonly formerPlace?: string;
};

/** Texts that were only ever saved in what is closed to a third member, and what that one has been able to read. */
export class ClosedTexts {
  /** Of the texts in what is closed, by their digests. */
  private readonly closings = new Map<string, Closing>();
  /** By the identities that closed folders have on the members' disks. */
  private readonly folders = new Map<string, Closing>();
  /** By the paths where members have had something closed. */
  private readonly places = new Map<string, Closing>();
  /** Somebody has put something else there. */
  private readonly retaken = new Set<string>();
  private readonly saved = new Map<string, Saved>();
  /** Where the third member could, by the digests. */
  private readonly read = new Map<string, string>();

  constructor(
    private readonly company: Company,
    private readonly third: Member,
  ) {}

  get isEmpty(): boolean {
    return this.closings.size === 0 && this.folders.size === 0;
  }

  /** From now on the third member looks at whatever changes in the space. */
  watch(space: Space): void {
    const touch = space.touch.bind(space);
    const value: typeof touch = (entry) => {
      touch(entry);
      queueMicrotask(() => this.look(entry)); // once the server is done with it: a new file has its rights a moment later
    };
    Object.defineProperty(space, "touch", { value }); // which nobody stores with the space
  }

  private look(changed: Entry): void {
    for (const entry of treeOf(changed))
      if (!entry.isFolder && this.isOpen(entry.id))
        for (const md5 of this.versionsOf(entry)) this.read.set(md5, entry.facts.name);
  }

  /** By their digests. Who may read a file may read its earlier ones, too. */
  private versionsOf({ earlier, version }: Entry): readonly string[] {
    return [...earlier, version].map(({ storeId }) => this.company.uploads.find(storeId)?.content.md5 ?? "");
  }

  /** To the third member. */
  isOpen(id: string): boolean {
    const entry = this.company.entry(id);
    return entry !== undefined && this.company.sees(this.third, entry);
  }

  /** `texts` were written into it after that; `copies` are where members have it. */
  close(texts: readonly Uint8Array[], copies: readonly string[]): void {
    const isFolder = copies.some((path) => statSync(path).isDirectory());
    const closing: Closing = { isFolder, isOpened: false };
    if (isFolder) for (const path of copies) this.folders.set(identityOf(statSync(path)), closing);
    for (const text of texts) this.add(text, { closing });
    for (const path of this.retaken)
      if (copies.some((copy) => path === copy || path.startsWith(`${copy}/`))) this.retaken.delete(path);
  }

  private add(text: Uint8Array, saved: Saved): void {
    this.closings.set(digestOf(text), saved.closing);
    this.saved.set(digestOf(text), saved);
  }

  /** Remembers what lies where below a folder of a member, before somebody changes it. */
  notePlaces(top: string): void {
    if (this.isEmpty) return;
    for (const entry of listAll(top)) {
      const path = pathOf(entry);
      const closing = entry.isDirectory() ? this.folderAt(path) : this.closings.get(digestAt(path));
      if (closing) this.places.set(path, closing);
    }
  }

  /** A member saves it there, in place of what was in the file. */
  save(path: string, text: Uint8Array, replaced: Uint8Array): void {
    const closing = this.closings.get(digestOf(replaced));
    const saved = replaced.length > 0 ? closing && { closing } : this.findAbove(path);
    if (saved) this.add(text, saved);
  }

  /** A colleague's next version. */
  follow(text: Uint8Array, replaced: { readonly md5: string }): void {
    const closing = this.closings.get(replaced.md5);
    if (closing) this.add(text, { closing });
  }

  private findAbove(path: string): Saved | undefined {
    for (let at = path; at !== dirname(at); at = dirname(at)) {
      const folder = at === path ? undefined : this.folderAt(at);
      if (folder) return { closing: folder };
      const closing = this.places.get(at);
      if (closing) return { closing, formerPlace: at };
    }
    return undefined;
  }

  private folderAt(path: string): Closing | undefined {
    const found = statSync(path, { throwIfNoEntry: false });
    return found && this.folders.get(identityOf(found));
  }

  /** Somebody has made something there, or moved it there. */
  retake(path: string): void {
    this.retaken.add(path);
  }

  /** A member has moved something there: into another space, or in place of another file, it takes the rights that it finds. */
  move(to: string, takesRights: boolean): void {
    for (const entry of listAll(to)) {
      const closing = this.closings.get(digestAt(pathOf(entry)));
      if (closing && (takesRights || (closing.isFolder && !this.isInClosedFolder(pathOf(entry))))) closing.isOpened = true;
    }
  }

  private isInClosedFolder(path: string): boolean {
    return path !== dirname(path) && (this.folderAt(path) !== undefined || this.isInClosedFolder(dirname(path)));
  }

  /** Whether nobody but those who see it now would see the entry, or anything in it, in another folder. */
  staysClosed(id: string, spaceId: string): boolean {
    const entry = this.company.entry(id)!;
    if ([...treeOf(entry)].every((one) => this.isOpen(one.id))) return true;
    return entry.space.id === spaceId && (this.isOpen(id) || entry.access?.limits !== undefined);
  }

  open(bytes: Uint8Array): void {
    this.openAll([digestOf(bytes)]);
  }

  /** With its earlier versions. */
  openFile(id: string): void {
    const entry = this.company.entry(id);
    if (entry) this.openAll(this.versionsOf(entry));
  }

  private openAll(digests: readonly string[]): void {
    for (const digest of digests) {
      const closing = this.closings.get(digest);
      if (closing) closing.isOpened = true;
    }
  }

  /** By their digests: those that the third member should never have had, with the names that they had. */
  findRead(): ReadonlyArray<readonly [string, string]> {
    const isSecret = ({ closing, formerPlace }: Saved): boolean =>
      !closing.isOpened && (formerPlace === undefined || !this.retaken.has(formerPlace));
    return [...this.read].filter(([digest]) => {
      const saved = this.saved.get(digest);
      return saved !== undefined && isSecret(saved);
    });
  }
}

const pathOf = ({ parentPath, name }: Dirent): string => join(parentPath, name);

/** A client at work may take something away at any moment. */
function listAll(path: string): readonly Dirent[] {
  try {
    if (statSync(path).isDirectory()) return readdirSync(path, { recursive: true, withFileTypes: true });
    return readdirSync(dirname(path), { withFileTypes: true }).filter(({ name }) => name === basename(path));
  } catch {
    return [];
  }
}

function digestAt(path: string): string {
  try {
    return digestOf(readFileSync(path));
  } catch {
    return "";
  }
}
