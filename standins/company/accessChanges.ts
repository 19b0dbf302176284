import { Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import type { Company } from "./company";
import type { Member } from "./directory";
import { Refusal } from "./refusal";
import { isStronger, type Grant } from "./rights";
import { treeOf, type Access, type Entry } from "./space";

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

const isSame = (a: Grant, b: Grant): boolean => a.to === b.to && a.id === b.id;
const text = ({ to, id, right }: Grant): string => `${to} ${id} ${right}`;
const isAlike = (a: readonly Grant[] = [], b: readonly Grant[] = []): boolean =>
  a.map(text).sort().join() === b.map(text).sort().join();

/** Who may reach a single entry, by whose word. */
export class AccessChanges {
  private readonly applications = new Map<string, { readonly entry: Entry; readonly by: Member }>();

  constructor(private readonly company: Company) {}

  /** `mtime` tells which state the change was made from. Answers the people who had access already and are left out. */
  save(by: Member, entry: Entry, { mtime, limits, extra, link }: Access): Grant[] {
    const before = accessOf(entry);
    const right = this.company.rightIn(entry, by);
    if (mtime !== before.mtime) throw new Refusal(DriveResult.memberListChanged, "somebody else has changed it meanwhile");
    const isManager = right === AuthType.kManage;
    const needsManager = before.link.approve_only_by_admin || link.approve_only_by_admin || !isAlike(limits, before.limits);
    if ((needsManager && !isManager) || !this.company.may(by, entry, codes.kOperation_SpaceObjShare))
      throw new Refusal(DriveResult.notAllowed, "the member may not change who has access");
    const added = extra.filter((grant) => !before.extra.some((known) => isSame(known, grant)));
    if (added.some((grant) => isStronger(grant.right, right)))
      throw new Refusal(DriveResult.notAllowed, "a right above one's own");
    const conflicts = added.filter((grant) => this.hasAccess(entry, grant));
    const kept = extra.filter((grant) => !conflicts.includes(grant)).map((grant) => ({ ...grant, by: grant.by ?? by.vid }));
    const isOpenToOthers = !isAlike(limits, before.limits) || !isAlike(kept, before.extra);
    entry.access = { mtime: Math.max(mtime + 1, Math.floor(Date.now() / 1000)), ...(limits && { limits }), extra: kept, link };
    if (isOpenToOthers) for (const below of treeOf(entry)) below.space.touch(below);
    entry.space.note(OpType.kOpModifyAuth, by.vid, entry);
    return conflicts;
  }

  /** Gives one more member access. */
  share(by: Member, id: string, to: bigint, right: number): void {
    const entry = this.company.entryFor(by, id);
    const access = accessOf(entry);
    const others = access.extra.filter((grant) => grant.to !== "member" || grant.id !== to);
    this.save(by, entry, { ...access, extra: [...others, { to: "member", id: to, right }] });
  }

  /** A member asks for access; answers the id that it is decided by. */
  apply(by: Member, id: string): string {
    const entry = this.company.entry(id);
    if (!entry || entry.deletion) throw new Refusal(DriveResult.noSuchFile, `no file ${id}`);
    const taskId = this.company.newId();
    this.applications.set(taskId, { entry, by });
    return taskId;
  }

  decide(by: Member, taskId: string, right: number): void {
    const application = this.applications.get(taskId);
    if (!application) throw new Refusal(DriveResult.noSuchFile, "nobody asks for this, or it has been decided");
    if (right !== AuthType.kNoAuth) this.share(by, application.entry.id, application.by.vid, right);
    else this.company.entryFor(by, application.entry.id, codes.kOperation_SpaceObjShare);
    this.applications.delete(taskId);
  }

  private hasAccess({ place, space }: Entry, grant: Grant): boolean {
    const member = grant.to === "member" ? this.company.member(grant.id) : undefined;
    return member ? this.company.rightIn(place, member) !== AuthType.kNoAuth : space.grants.some((known) => isSame(known, grant));
  }
}
