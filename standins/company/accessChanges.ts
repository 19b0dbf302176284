import { Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { NoticeType } from "@/common/wire/notices";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { writeApplication, writeDecision } from "./accessMessages";
import type { Company } from "./company";
import type { Member } from "./directory";
import { tell } from "./news";
import { Refusal } from "./refusal";
import { isStronger, type Grant } from "./rights";
import { nowS, treeOf, type Access, type Entry } from "./space";

const firstAccess = (entry: Entry): Access => ({
  mtime: entry.facts.createdAtS,
  extra: [],
  link: {
    enable_corp_internal: true,
    internal_auth: AuthType.kDownload,
    enable_corp_external: false,
    external_auth: AuthType.kPreviewOnly,
    show_water_mark: false,
    enable_readonly_ability: true,
    approve_only_by_admin: false,
  },
});

export const accessOf = (entry: Entry): Access => entry.access ?? firstAccess(entry);

const isSame = (a: Grant, b: Grant): boolean => a.to === b.to && a.id === b.id && a.list === b.list;
const text = ({ to, id, right, list = "" }: Grant): string => `${to}${list} ${id} ${right}`;
/** No list and an empty one differ: the empty one lets nobody in. */
const isAlike = (a: readonly Grant[] | undefined, b: readonly Grant[] | undefined): boolean =>
  a?.map(text).sort().join() === b?.map(text).sort().join();

/** Who may reach a single entry, by whose word. */
export class AccessChanges {
  private readonly applications = new Map<string, { readonly entry: Entry; readonly by: Member }>();

  constructor(private readonly company: Company) {}

  /** `mtime` tells which state the change was made from. Answers the people who had access already and are left out. */
  save(by: Member, entry: Entry, { mtime, limits, extra, link }: Access): Grant[] {
    const before = accessOf(entry);
    if (mtime !== before.mtime) throw new Refusal(DriveResult.memberListChanged, "somebody else has changed it meanwhile");
    const isLimitChanged = !isAlike(limits, before.limits);
    this.demandRight(by, entry, before, extra, isLimitChanged || link.approve_only_by_admin || before.link.approve_only_by_admin);
    const earlier = (grant: Grant): Grant | undefined => before.extra.find((known) => isSame(known, grant));
    const conflicts = extra.filter((grant) => !earlier(grant) && this.hasAccess(entry, limits, grant));
    const kept = extra
      .filter((grant) => !conflicts.includes(grant))
      .map((grant) => ({ ...grant, by: earlier(grant)?.by ?? by.vid }));
    const couldSee = new Set(this.company.members.filter((member) => this.company.rightIn(entry, member) !== AuthType.kNoAuth));
    entry.access = { mtime: Math.max(mtime + 1, nowS()), ...(limits && { limits }), extra: kept, link };
    // Who gains or loses the entry does so with all that lies in it.
    if (isLimitChanged || !isAlike(kept, before.extra)) for (const below of treeOf(entry)) below.space.touch(below);
    entry.space.note(OpType.kOpModifyAuth, by.vid, entry);
    const file = { id: entry.id, father_id: entry.place.id, file_name: entry.facts.name, type: entry.facts.kind };
    const reaches = (member: Member): boolean => couldSee.has(member) || this.company.rightIn(entry, member) !== AuthType.kNoAuth;
    tell(this.company, { type: NoticeType.fileUpdated, by: by.vid, place: entry, reaches, file });
    return conflicts;
  }

  /** Members who don't manage the entry let others in, no further than they may go, and take back only that. */
  private demandRight(by: Member, entry: Entry, before: Access, extra: readonly Grant[], needsManager: boolean): void {
    const right = this.company.rightIn(entry, by);
    if (right === AuthType.kManage) return;
    const changed = extra.filter((grant) => !before.extra.some((known) => text(known) === text(grant)));
    const lost = before.extra.filter((known) => !extra.some((grant) => text(grant) === text(known)));
    const isAllowed =
      !needsManager &&
      this.company.may(by, entry, codes.kOperation_SpaceObjShare) &&
      changed.every((grant) => !isStronger(grant.right, right)) &&
      lost.every((grant) => grant.by === by.vid);
    if (!isAllowed) throw new Refusal(DriveResult.notAllowed, "the member may not change who has access");
  }

  /** Gives one more member access. */
  share(by: Member, id: string, to: bigint, right: number): void {
    const entry = this.company.entryFor(by, id);
    const access = accessOf(entry);
    const others = access.extra.filter((grant) => grant.to !== "member" || grant.id !== to);
    this.save(by, entry, { ...access, extra: [...others, { to: "member", id: to, right }] });
  }

  /** Leaves it to these members of those who see what is above it, or to all of them. */
  limit(by: Member, id: string, rights: Readonly<Record<string, number>> | null): void {
    const entry = this.company.entryFor(by, id);
    const { limits: _earlier, ...access } = accessOf(entry);
    const limits = Object.entries(rights ?? {}).map(([vid, right]): Grant => ({ to: "member", id: BigInt(vid), right }));
    this.save(by, entry, { ...access, ...(rights && { limits }) });
  }

  /** A member asks for access; answers the id that it is decided by. */
  apply(by: Member, id: string): string {
    const entry = this.company.entry(id);
    if (!entry || entry.deletion) throw new Refusal(DriveResult.noSuchFile, `no file ${id}`);
    const taskId = this.company.newId();
    this.applications.set(taskId, { entry, by });
    writeApplication(this.company, by, entry, taskId);
    return taskId;
  }

  decide(by: Member, taskId: string, right: number): void {
    const application = this.applications.get(taskId);
    if (!application) throw new Refusal(DriveResult.noSuchFile, "nobody asks for this, or it has been decided");
    if (right !== AuthType.kNoAuth) this.share(by, application.entry.id, application.by.vid, right);
    else this.company.entryFor(by, application.entry.id, codes.kOperation_SpaceObjShare);
    this.applications.delete(taskId);
    writeDecision(this.company, by, application.by, application.entry, taskId, right);
  }

  /** By what lies above the entry, as far as `limits` let it through. */
  private hasAccess({ place, space }: Entry, limits: Access["limits"], grant: Grant): boolean {
    const member = grant.to === "member" ? this.company.member(grant.id) : undefined;
    if (!member) return (limits ?? space.grants).some((known) => isSame(known, grant));
    const above = this.company.rightIn(place, member);
    const right = limits && above !== AuthType.kManage ? this.company.granted(limits, member) : above;
    return above !== AuthType.kNoAuth && right !== AuthType.kNoAuth;
  }
}
