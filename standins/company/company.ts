import { createHash } from "node:crypto";
import type { DocSetting } from "@/common/contract/documentServices";
import { isOfFirstGeneration } from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { Directory, type Department, type Member } from "./directory";
import { accessOf } from "./accessChanges";
import { Messages } from "./messages";
import { growOwnSpaces } from "./growOwnSpaces";
import { firstDocSetting, grantsBySetting } from "./oldDocuments";
import { Random } from "./random";
import { Refusal } from "./refusal";
import { operationsOf, strongest, type Grant } from "./rights";
import { DocumentTexts } from "../documents/DocumentTexts";
import { grownContent, type Content } from "../storage/content";
import { Entry, Space, type Place, type Version } from "./space";
import { Uploads } from "./uploads";

export type { Department, Member } from "./directory";
export { Refusal } from "./refusal";

export const firstSettings = {
  isDriveOpen: true,
  canCreateSpace: true,
  /** Asks every client for its log. */
  wantsLogs: false,
  canShareFiles: true,
  canShareOutside: false,
  /** So many days a link leads somebody in from outside; 0 is for good. */
  outsideLinkDays: 0,
  /** Previews show who looks at them, whatever members set. */
  forcesWatermark: false,
  /** Only who has made an online document lets others than colleagues in. */
  keepsDocumentsIn: false,
  /** A team of members, and not an enterprise. */
  isPersonal: false,
  /** Members and departments are entered here, and not in Halyx. */
  keepsDirectory: true,
  /** 0 lets in any number. */
  mostMembers: 0,
  /** Clients fetch large files from one another. */
  p2p: true,
  /** What the window of online documents shows above its list, by the names of the service. */
  documentsBanner: { open: true } as Readonly<Record<string, unknown>>,
  offersForms: true,
  /** The most entries that a page of a list has; 0 leaves it to the client. */
  largestPage: 0,
};
export type CompanySettings = typeof firstSettings;

export type PopUp = {
  readonly task_id: string;
  readonly type: number;
  readonly content: readonly string[];
  readonly effect_app: number;
  readonly close_type: number;
  readonly effect_time: number;
};

/** What the servers know, one truth for all of them: a change through one member's request shows to every other. */
export class Company extends Directory {
  settings = firstSettings;
  /** Notices that the company's drive shows its members. */
  readonly popUps: PopUp[] = [];
  readonly messages = new Messages();
  readonly uploads = new Uploads();
  /** Of announcements, by the names in their addresses. */
  readonly pictures = new Map<string, Content>();
  readonly texts = new DocumentTexts();
  /** Of documents of the first generation. */
  readonly docSettings = new Map<string, DocSetting>();
  private readonly spaces: Map<string, Space>;
  private readonly laterIds: Random;
  /** Whose own spaces nobody has asked for yet: thousands may join, few of them sign in. */
  private readonly newcomers = new Set<Member>();
  private readonly shared = new Map<string, Entry>();
  /** Companies in the same circle: their people can be let in as guests. */
  partners: readonly Company[] = [];

  constructor(
    readonly seed: string,
    readonly id: bigint,
    readonly name: string,
    departments: readonly Department[],
    members: readonly Member[],
    spaces: readonly Space[],
  ) {
    super(departments, members);
    this.spaces = new Map(spaces.map((space) => [space.id, space]));
    this.laterIds = new Random(`${seed}, later`);
  }

  /** The company that a member or department belongs to: the own one, or one of the same circle. */
  homeOf({ to, id }: Pick<Grant, "to" | "id">): Company | undefined {
    return [this, ...this.partners].find((company) => (to === "member" ? company.member(id) : company.department(id)));
  }

  newId(): string {
    return String(this.laterIds.id());
  }

  space(id: string): Space | undefined {
    return this.spaces.get(id);
  }

  addSpace(space: Space): void {
    this.spaces.set(space.id, space);
  }

  removeSpace(space: Space): void {
    this.spaces.delete(space.id);
  }

  welcome(member: Member): void {
    this.newcomers.add(member);
  }

  private settle(member: Member): void {
    if (!this.newcomers.delete(member)) return;
    const random = new Random(`${this.seed}, ${member.vid}`);
    for (const space of growOwnSpaces(random, member, this.members.length)) this.addSpace(space);
  }

  /** The newest first, as a new space takes the first place. */
  spacesOf(member: Member): Space[] {
    this.settle(member);
    return [...this.spaces.values()]
      .reverse() // of two made in the same second, the later one comes first
      .filter((space) => this.rightIn(space, member) !== AuthType.kNoAuth)
      .sort((a, b) => b.createdAtS - a.createdAtS);
  }

  ownSpace(member: Member, type: number): Space {
    this.settle(member);
    const own = [...this.spaces.values()].find((space) => space.type === type && space.creator === member.vid);
    if (!own) throw new Refusal(DriveResult.noSuchSpace, "the member has no such space");
    return own;
  }

  /**
   * The strongest right that the member has there: through the space, what lies above the entry, or the entry alone. `known`
   * keeps what was found on the way, for long lists.
   */
  rightIn(place: Place, member: Member, known?: Map<Place, number>): number {
    const found = known?.get(place);
    if (found !== undefined) return found;
    const right = place instanceof Space ? this.rightInSpace(place, member) : this.rightOnEntry(place, member, known);
    if (place instanceof Space || place.isFolder) known?.set(place, right);
    return right;
  }

  private rightInSpace({ grants, quitVids }: Space, member: Member): number {
    return quitVids.includes(member.vid) ? AuthType.kNoAuth : this.granted(grants, member);
  }

  private rightOnEntry({ place, access, space, facts }: Entry, member: Member, known?: Map<Place, number>): number {
    if (isList(space) && space.creator === member.vid) return this.rightOnDocument(facts.docId, member);
    const above = this.rightIn(place, member, known);
    if (!access) return above;
    const isLimited = access.limits && above !== AuthType.kNoAuth && above !== AuthType.kManage;
    const inherited = isLimited ? this.granted(access.limits, member) : above;
    return strongest([inherited, this.granted(access.extra, member)]);
  }

  /** A document may be open to the member by another place, or by its link. */
  rightOn(entry: Entry, member: Member): number {
    return entry.facts.docId ? this.rightOnDocument(entry.facts.docId, member) : this.rightIn(entry, member);
  }

  /**
   * The strongest right that the member has through any place of the document, as its maker, or by its link. That it stands in one of
   * their own lists gives them none.
   */
  rightOnDocument(docId: string, member: Member): number {
    const holders = this.holdersOf(docId);
    const rights = holders.map((holder) => {
      if (holder.facts.creator === member.vid) return AuthType.kManage;
      return isList(holder.space) && holder.space.creator === member.vid ? AuthType.kNoAuth : this.rightIn(holder, member);
    });
    return holders.length === 0 ? AuthType.kNoAuth : strongest([...rights, this.rightByLink(docId, member)]);
  }

  /** Of what has been set in several places of the document, the latest counts. */
  private rightByLink(docId: string, member: Member): number {
    if (isOfFirstGeneration(docId)) {
      const given = grantsBySetting(this.docSettings.get(docId) ?? firstDocSetting);
      return typeof given === "number" ? given : this.granted(given, member);
    }
    const [latest] = this.holdersOf(docId).sort((a, b) => (b.access?.mtime ?? 0) - (a.access?.mtime ?? 0));
    const { link } = accessOf(latest as Entry);
    return link.enable_corp_internal ? link.internal_auth : AuthType.kNoAuth;
  }

  /** The member's own grant decides, else that of the nearest department. */
  granted(grants: readonly Grant[], member: Member): number {
    const own = grants.find(({ to, id }) => to === "member" && id === member.vid);
    if (own) return own.right;
    const ofDepartments = new Map(grants.flatMap(({ to, id, right }) => (to === "department" ? [[id, right]] : [])));
    if (ofDepartments.size === 0) return AuthType.kNoAuth;
    const nearest = member.departmentIds.map((id) => {
      const granting = [...this.lineOf(id)].find((above) => ofDepartments.has(above));
      return granting === undefined ? AuthType.kNoAuth : (ofDepartments.get(granting) as number);
    });
    return strongest(nearest);
  }

  may(member: Member, place: Place, operation: number): boolean {
    return operationsOf(this.rightIn(place, member)).includes(operation);
  }

  /** The space, when the member sees it and may do `operation` there. */
  spaceFor(member: Member, id: string, operation?: number): Space {
    this.settle(member);
    const space = this.spaces.get(id);
    if (!space || this.rightIn(space, member) === AuthType.kNoAuth)
      throw new Refusal(DriveResult.noSuchSpace, "the space does not exist for this member");
    this.demand(member, space, operation);
    return space;
  }

  /** Finds deleted ones too. */
  entry(id: string): Entry | undefined {
    return this.spaces.get(id.slice(0, id.lastIndexOf("_")))?.entries.get(id);
  }

  /** The entry, when it is there for the member and they may do `operation` with it. */
  entryFor(member: Member, id: string, operation?: number): Entry {
    const entry = this.entry(id);
    if (!entry || !this.sees(member, entry)) throw new Refusal(DriveResult.noSuchFile, `no file ${id} for this member`);
    this.demand(member, entry, operation);
    return entry;
  }

  /** A folder, or a space for its top. */
  placeFor(member: Member, spaceId: string, id: string, operation?: number): Place {
    if (id === spaceId || id === "") return this.spaceFor(member, spaceId, operation);
    const folder = this.entryFor(member, id, operation);
    if (!folder.isFolder || folder.space.id !== spaceId)
      throw new Refusal(DriveResult.noSuchFile, `no folder ${id} in the space`);
    return folder;
  }

  sees(member: Member, entry: Entry, known?: Map<Place, number>): boolean {
    return !entry.deletion && this.rightIn(entry, member, known) !== AuthType.kNoAuth;
  }

  private demand(member: Member, place: Place, operation: number | undefined): void {
    if (operation === undefined || this.may(member, place, operation)) return;
    throw new Refusal(DriveResult.notAllowed, `the member's right does not include operation ${operation}`);
  }

  /** Where a file's bytes come from: uploaded, or grown with the company. */
  contentOf({ storeId, sizeBytes }: Version): Content {
    return this.uploads.find(storeId)?.content ?? grownContent(storeId, sizeBytes);
  }

  /** In every space, those that were deleted left out. */
  findEntries(isWanted: (entry: Entry) => boolean): Entry[] {
    const found: Entry[] = [];
    for (const space of this.spaces.values())
      for (const entry of space.entries.values()) if (!entry.deletion && isWanted(entry)) found.push(entry);
    return found;
  }

  /** The places that hold an online document. */
  holdersOf(docId: string): Entry[] {
    return this.everyHolderOf(docId).filter(({ deletion }) => !deletion);
  }

  /** Also those that were deleted. */
  everyHolderOf(docId: string): Entry[] {
    return [...this.spaces.values()].flatMap(({ documents }) => [...documents].filter(({ facts }) => facts.docId === docId));
  }

  /** What links name a space or entry by: nobody guesses it from the id. */
  codeOf(id: string): string {
    return createHash("sha256").update(`${this.seed}, share code, ${id}`).digest("base64url").slice(0, 16);
  }

  shareCodeOf(entry: Entry): string {
    entry.shareCode ||= this.codeOf(entry.facts.docId || entry.id);
    this.shared.set(entry.shareCode, entry);
    return entry.shareCode;
  }

  /** Finds deleted ones too. A document is there as long as one of its places is. */
  entryOfCode(shareCode: string): Entry | undefined {
    const entry = this.shared.get(shareCode);
    return (entry?.deletion && this.holdersOf(entry.facts.docId)[0]) || entry;
  }

  /** Enciphers the account's copies of directories, so it outlives a restart of the servers. */
  directoryKey(uin: bigint): string {
    return createHash("sha256").update(`${this.seed}, directory key, ${uin}`).digest("hex").slice(0, 32);
  }
}

/** Of a member's own documents, which lie elsewhere or nowhere. */
export const isList = ({ type }: Space): boolean => type === SpaceType.spaceDocCreate || type === SpaceType.spaceDocOpen;
export const isShared = ({ type }: Space): boolean => type === SpaceType.spaceNormal;
