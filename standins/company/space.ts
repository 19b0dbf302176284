import type { SecureSetting } from "@/common/contract/rights";
import { Vldiskfilecomm_EntryType as EntryType, Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import type { Grant } from "./rights";

export const nowS = (): number => Math.floor(Date.now() / 1000);

/** What a member did with an entry. */
export type Operation = {
  readonly kind: number;
  readonly by: bigint;
  readonly atS: number;
  readonly entry: Entry;
  /** The entry's name then. */
  readonly name: string;
  readonly version: Version;
};

/** A stored object with its bytes. */
export type Version = { readonly storeId: string; readonly sizeBytes: number };

export type Deletion = { readonly by: bigint; readonly atS: number; isFinal: boolean };

/** Rights on a single entry beside those of its space. */
export type Access = {
  /** Moves with every change: who saves tells which state the change was made from. */
  readonly mtime: number;
  /** Who may still see it of those who see what is above it; all of them when absent. */
  readonly limits?: readonly Grant[];
  /** People given access to it alone. */
  readonly extra: readonly Grant[];
  /** What else the permission dialog keeps here, by the names of the link's record. */
  readonly link: LinkSettings;
};

export type LinkSettings = {
  readonly enable_corp_internal: boolean;
  readonly internal_auth: number;
  readonly enable_corp_external: boolean;
  readonly external_auth: number;
  readonly show_water_mark: boolean;
  readonly enable_readonly_ability: boolean;
  readonly approve_only_by_admin: boolean;
};

/** What all members of a space should know. */
export type Announcement = {
  /** The document's JSON text. */
  readonly content: string;
  readonly by: bigint;
  readonly atS: number;
  readonly readBy: Set<bigint>;
};

/** A member's own side of an entry. */
type Mark = { isStarred: boolean; lastUse?: { readonly kind: number; readonly atS: number }; openedAtS: number };

export type EntryFacts = {
  readonly kind: number;
  readonly creator: bigint;
  readonly createdAtS: number;
  name: string;
  editor: bigint;
  changedAtS: number;
  sizeBytes: number;
  /** The stored object with its bytes. */
  storeId: string;
  /** Of online documents: the same in every place that holds the document. */
  readonly docId: string;
};

/** A file, folder or online document. */
export class Entry {
  readonly children = new Set<Entry>();
  readonly log: Operation[] = [];
  readonly marks = new Map<bigint, Mark>();
  /** Who has taken a copy to a place of their own. */
  readonly saves: Array<Pick<Operation, "by" | "atS">> = [];
  /** What a file held before, the oldest first. */
  readonly earlier: Version[] = [];
  /** The space's change counter when it last changed. */
  lastChange = 0;
  deletion?: Deletion;
  access?: Access;
  shareCode = "";
  /** What a virus check answers. */
  virusFlag = 0;

  constructor(
    readonly id: string,
    readonly space: Space,
    public place: Place,
    readonly facts: EntryFacts,
  ) {}

  get isFolder(): boolean {
    return this.facts.kind === EntryType.kEntryDir;
  }

  get version(): Version {
    return { storeId: this.facts.storeId, sizeBytes: this.facts.sizeBytes };
  }

  /** Of the file, now or before. */
  findVersion(storeId: string): Version | undefined {
    return [...this.earlier, this.version].find((version) => version.storeId === storeId);
  }

  /** Notes what a member did with it that changes nothing for the others. */
  use(kind: number, by: bigint): Operation {
    const operation = { kind, by, atS: nowS(), entry: this, name: this.facts.name, version: this.version };
    this.log.push(operation);
    this.markOf(by).lastUse = { kind, atS: operation.atS };
    return operation;
  }

  markOf(vid: bigint): Mark {
    const mark = this.marks.get(vid) ?? { isStarred: false, openedAtS: 0 };
    this.marks.set(vid, mark);
    return mark;
  }
}

/** What entries lie in. */
export type Place = Space | Entry;

/** The entry and everything below it. */
export function* treeOf(place: Place): Generator<Entry> {
  if (place instanceof Entry) yield place;
  for (const child of place.children) yield* treeOf(child);
}

export class Space {
  readonly children = new Set<Entry>();
  readonly entries = new Map<string, Entry>();
  /** Those of the entries that are online documents, deleted ones too. */
  readonly documents = new Set<Entry>();
  /** Deleted entries that can come back, without what was deleted with them. */
  readonly bin = new Set<Entry>();
  /** What happened here, the oldest first. */
  readonly news: Operation[] = [];
  readonly newsReadBy = new Map<bigint, number>();
  /** Every entry at each of its changes. The first one has number 2: a list from 1 on has them all, with what was deleted. */
  private readonly changes: Entry[] = [];
  grantsVersion = 1;
  quitVids: readonly bigint[] = [];
  secureSetting: SecureSetting = {
    enable_watermark: false,
    enable_watermark_admin: false,
    add_member_only_admin: false,
    enable_share_url: true,
    share_url_no_approve: false,
    share_url_no_approve_default_auth: 1,
  };
  iconIndex = 0;
  announcement?: Announcement = undefined;
  /** Where members have put it in their lists, and where it stands for the others: the largest comes first. */
  readonly ranks = new Map<bigint, number>();
  firstRank: number;

  constructor(
    readonly id: string,
    readonly type: number,
    readonly creator: bigint,
    readonly createdAtS: number,
    public name: string,
    public changedAtS: number,
    public grants: readonly Grant[],
    /** When each member who has it in quick access put it there. */
    readonly pinnedAtS = new Map<bigint, number>(),
    readonly mutedBy = new Set<bigint>(),
  ) {
    this.firstRank = createdAtS * 1000;
  }

  rankFor(vid: bigint): number {
    const pinnedAtS = this.pinnedAtS.get(vid);
    return this.ranks.get(vid) ?? (pinnedAtS === undefined ? this.firstRank : pinnedAtS * 1000);
  }

  get changeCount(): number {
    return this.changes.length + 1;
  }

  add(id: string, place: Place, facts: EntryFacts): Entry {
    const entry = new Entry(id, this, place, facts);
    this.entries.set(id, entry);
    if (facts.docId) this.documents.add(entry);
    place.children.add(entry);
    this.touch(entry);
    return entry;
  }

  touch(entry: Entry): void {
    entry.lastChange = this.changes.push(entry) + 1;
  }

  /** What has changed after `count`, each entry once, in the order of the changes. */
  *changedAfter(count: number): Generator<Entry> {
    for (let at = Math.max(count - 1, 0); at < this.changes.length; at++) {
      const entry = this.changes[at] as Entry;
      if (entry.lastChange === at + 2) yield entry;
    }
  }

  /** Notes what a member did: the entry counts as changed, and the others hear of it. */
  note(kind: number, by: bigint, entry: Entry): void {
    this.touch(entry);
    this.news.push(entry.use(kind, by));
  }
}

const beginnings: readonly number[] = [OpType.kOpUpload, OpType.kOpCreate, OpType.kOpCopy, OpType.kOpLink];

/** What was done with an entry, the oldest first. How grown ones began nobody has noted. */
export function historyOf(entry: Entry): readonly Operation[] {
  const { log, facts, earlier, version } = entry;
  if (log[0] && beginnings.includes(log[0].kind)) return log;
  const kind = facts.kind === EntryType.kEntryFile ? OpType.kOpUpload : OpType.kOpCreate;
  return [{ kind, by: facts.creator, atS: facts.createdAtS, entry, name: facts.name, version: earlier[0] ?? version }, ...log];
}
