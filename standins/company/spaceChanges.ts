/*
 * Carries out what members do with shared spaces: creating, renaming, sharing, handing over,
 * leaving and disbanding them. Requests that name a space by id pass `sharedSpace` first, which
 * finds it and refuses what the member may not do; only then is the space changed. Changes of
 * membership follow one order: note who sees the space, replace the grants through `setGrants`,
 * then compare with who sees it now, so that each member hears of the right event. Refusals are
 * thrown before the grants are touched, which leaves the space as it was.
 */
import type { SecureSetting } from "@/common/contract/rights";
import { NoticeType } from "@/common/wire/notices";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes as codes, SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { writeInvitation } from "./accessMessages";
import type { Company } from "./company";
import type { Member } from "./directory";
import { tell } from "./news";
import { Refusal } from "./refusal";
import { isStronger, memberOperations, type Grant } from "./rights";
import { nowS, Space } from "./space";

/** Beyond it nobody is told: too many would be disturbed. */
const toldAtMost = 100;

/** Of the companies on these servers. */
export const circleId = 9n;

/**
 * What identifies a grant. The id alone is not enough, as it may be a member's or a department's.
 */
type Who = Pick<Grant, "to" | "id">;

/**
 * Curried so that it fits into `find`, `some` and `filter`. The right is not compared, so an old
 * grant and its replacement count as the same.
 */
const isSame =
  (who: Who) =>
  ({ to, id }: Who): boolean =>
    to === who.to && id === who.id;

/** What members do with spaces: one way for every request, which asks for their rights first. */
export class SpaceChanges {
  constructor(private readonly company: Company) {}

  create(by: Member, name: string, grants: readonly Grant[], iconIndex = 0): Space {
    if (!this.company.settings.canCreateSpace)
      throw new Refusal(DriveResult.bannedByAdministrator, "members may not create spaces");
    if (name === "") throw new Refusal(DriveResult.notAllowed, "a space needs a name");
    const createdAtS = nowS();
    const owner: Grant = { to: "member", id: by.vid, right: AuthType.kManage };
    // The creator may be in the list as well; dropping that grant keeps the managing one their
    // only one. `checked` throws here, before there is a space.
    const others = this.checked(grants).filter((grant) => !isSame(owner)(grant));
    const all = [owner, ...others.map((grant) => ({ ...grant, by: by.vid }))];
    const space = new Space(this.company.newId(), SpaceType.spaceNormal, by.vid, createdAtS, name, createdAtS, all);
    space.iconIndex = iconIndex;
    // Replaces the constructor's rank, which is cut to whole seconds: of two spaces made at 5.2 s
    // and 5.7 s both would have 5000, now the later one has 5700 and comes first.
    space.firstRank = Date.now();
    this.company.addSpace(space);
    this.tell(NoticeType.spaceAdded, by, space);
    // With an empty set nobody counts as having seen the space before, so everyone but the creator
    // can get an invitation.
    this.invite(by, space, grants, new Set());
    return space;
  }

  rename(by: Member, id: string, name: string): void {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceRename);
    if (name === "") throw new Refusal(DriveResult.notAllowed, "a space needs a name");
    space.name = name;
    space.changedAtS = nowS();
    this.tell(NoticeType.spaceRenamed, by, space);
  }

  leave(by: Member, id: string): void {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceExit);
    if (this.company.rightIn(space, by) === AuthType.kManage)
      throw new Refusal(DriveResult.notAllowed, "the manager hands the space over first");
    this.tell(NoticeType.spaceMemberLeft, by, space); // while the member still hears it, elsewhere
    this.setGrants(
      space,
      space.grants.filter((grant) => !isSame({ to: "member", id: by.vid })(grant)),
    );
    space.quitVids = [...space.quitVids, by.vid]; // a department may still hold them
  }

  disband(by: Member, id: string): void {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceDelete);
    this.company.removeSpace(space);
    this.tell(NoticeType.spaceDisbanded, by, space);
  }

  /** Also changes the rights of those who are members already. */
  addMembers(by: Member, id: string, grants: readonly Grant[]): Space {
    return this.giveRights(by, this.sharedSpace(by, id, codes.kOperation_SpaceAddMember), grants, NoticeType.spaceMembersAdded);
  }

  changeRights(by: Member, id: string, grants: readonly Grant[]): Space {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceModifyAuth);
    // Being in through a department is enough. `giveRights` then adds a grant of the member's own
    // beside the department's.
    if (!grants.every((grant) => this.grantFor(space, grant)))
      throw new Refusal(DriveResult.memberListChanged, "not all of them are members still");
    this.demandOwn(by, space, grants);
    return this.giveRights(by, space, grants, NoticeType.spaceRightsChanged);
  }

  removeMembers(by: Member, id: string, leaving: readonly Who[]): Space {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceDeleteMember);
    if (leaving.some(isSame({ to: "member", id: by.vid })))
      throw new Refusal(DriveResult.notAllowed, "nobody removes themselves");
    this.demandOwn(by, space, leaving);
    // Has to be read before the grants change; afterwards nobody would appear to have lost sight
    // of the space.
    const couldSee = this.watchersOf(space);
    this.setGrants(
      space,
      space.grants.filter((grant) => !leaving.some(isSame(grant))),
    );
    // Departments are not noted here, nor members noted before: with 7 already in `quitVids`,
    // removing members 7 and 8 and department 3 adds only 8.
    const left = leaving.flatMap(({ to, id: vid }) => (to === "member" && !space.quitVids.includes(vid) ? [vid] : []));
    space.quitVids = [...space.quitVids, ...left];
    this.tellOfRights(NoticeType.spaceRightsChanged, by, space, couldSee);
    return space;
  }

  /** The one who hands over can edit from then on. */
  handOver(by: Member, id: string, to: bigint): Space {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceAbdicateManager);
    if (!this.company.member(to)) throw new Refusal(DriveResult.memberNotAddable, `no member ${to}`);
    const couldSee = this.watchersOf(space);
    // Drops the former grants of both, so that each ends with one. With member 1 managing, member
    // 2 reading and department 5, handing over to 2 gives 2 managing, 1 editing, then 5. The two
    // new grants have no `by`, so `demandOwn` leaves them to the manager.
    const others = space.grants.filter(({ to: kind, id: vid }) => kind !== "member" || (vid !== to && vid !== by.vid));
    this.setGrants(space, [
      { to: "member", id: to, right: AuthType.kManage },
      { to: "member", id: by.vid, right: AuthType.kEdit },
      ...others,
    ]);
    this.tellOfRights(NoticeType.spaceHandedOver, by, space, couldSee);
    return space;
  }

  secure(by: Member, id: string, setting: Partial<SecureSetting>): Space {
    const space = this.sharedSpace(by, id, codes.kOperation_SpaceModifySecureSetting);
    space.secureSetting = { ...space.secureSetting, ...setting };
    // The grants stay the same; the call is there to raise their version and the time of change
    // along with the setting.
    this.setGrants(space, space.grants);
    this.tell(NoticeType.spaceRightsChanged, by, space);
    return space;
  }

  pin(by: Member, space: Space, isPinned: boolean): void {
    const { vid } = by;
    if (isPinned) space.pinnedAtS.set(vid, nowS());
    else space.pinnedAtS.delete(vid);
    // Set in both cases, so a space moves to the top of the member's list when it is unpinned too.
    // `rankFor` prefers this rank to the time of pinning.
    space.ranks.set(vid, Date.now());
    this.tell(isPinned ? NoticeType.spacePinned : NoticeType.spaceUnpinned, by, space, (member) => member === by);
  }

  /** The first of the list comes first from then on. */
  sort({ vid }: Member, spaces: readonly Space[]): void {
    // Ranks end at the present moment and never lie ahead of it, so a later pin is not held below
    // them. Three spaces at 1000 get 1000, 999 and 998.
    const last = Date.now() - spaces.length;
    for (const [at, space] of spaces.entries()) space.ranks.set(vid, last + spaces.length - at);
  }

  /** Whether few enough are reached for each to be told. */
  tells(grants: readonly Who[]): boolean {
    const isReached = (member: Member): boolean =>
      grants.some(({ to, id }) => (to === "member" ? id === member.vid : this.company.isWithin(member, id)));
    // Counts members, not grants: one department may reach hundreds, and a member reached twice
    // counts once. At 100 they are still told, at 101 nobody is.
    return this.company.members.filter(isReached).length <= toldAtMost;
  }

  private sharedSpace(by: Member, id: string, operation: number): Space {
    const space = this.company.spaceFor(by, id, operation);
    if (space.type !== SpaceType.spaceNormal) throw new Refusal(DriveResult.notAllowed, "the space is the member's own");
    // The space's setting narrows what `spaceFor` lets through: with it on, operations on
    // membership are left to the manager.
    const isManager = this.company.rightIn(space, by) === AuthType.kManage;
    if (!isManager && space.secureSetting.add_member_only_admin && memberOperations.includes(operation))
      throw new Refusal(DriveResult.notAllowed, "only the manager changes who is a member");
    return space;
  }

  /** By which they are in the space: their own, or that of a department above them. */
  private grantFor({ grants }: Space, who: Who): Grant | undefined {
    // Their own grant wins over a department's. Among several departments the first in the space's
    // list decides, not the strongest right.
    const own = grants.find(isSame(who));
    const home = this.company.homeOf(who);
    const within = who.to === "member" ? home?.member(who.id)?.departmentIds : [who.id];
    const above = (within ?? []).flatMap((id) => [...(home?.lineOf(id) ?? [])]);
    return own ?? grants.find(({ to, id }) => to === "department" && above.includes(id));
  }

  /** Who does not manage the space changes only whom they have added. */
  private demandOwn(by: Member, space: Space, whom: readonly Who[]): void {
    if (this.company.rightIn(space, by) === AuthType.kManage) return;
    // Someone in through a department is judged by that department's grant: if member 3 added it,
    // only 3 or the manager passes. A grant without `by` matches nobody.
    if (whom.some((who) => this.grantFor(space, who)?.by !== by.vid))
      throw new Refusal(DriveResult.notAllowed, "somebody else has added them");
  }

  private giveRights(by: Member, space: Space, grants: readonly Grant[], noticeType: number): Space {
    const couldSee = this.watchersOf(space);
    const own = this.company.rightIn(space, by);
    if (grants.some(({ right }) => isStronger(right, own))) throw new Refusal(DriveResult.notAllowed, "a right above one's own");
    const given = this.checked(grants).map((grant) => ({ ...grant, by: by.vid }));
    // Known members keep their place in the list and get the new grant, the rest is appended: A, B
    // with new grants for B and C become A, new B, C. The `includes` below compares objects, which
    // works because the very objects of `given` were put in.
    const changed = space.grants.map((grant) => given.find(isSame(grant)) ?? grant);
    this.setGrants(space, [...changed, ...given.filter((grant) => !changed.includes(grant))]);
    // Whoever is given a right again no longer counts as having quit.
    space.quitVids = space.quitVids.filter((vid) => !given.some(isSame({ to: "member", id: vid })));
    this.tellOfRights(noticeType, by, space, couldSee);
    this.invite(by, space, given, couldSee);
    return space;
  }

  /** Whoever has become a member through it gets a message. */
  private invite(by: Member, space: Space, grants: readonly Who[], couldSee: ReadonlySet<Member>): void {
    if (!this.tells(grants)) return;
    // Goes through members instead of grants, so people behind a department get their message too,
    // and those who saw the space before get none.
    for (const member of this.watchersOf(space))
      if (member !== by && !couldSee.has(member)) writeInvitation(this.company, by, member, space);
  }

  /** Guests come from companies of the same circle, are asked in through it, and only read. */
  private checked(grants: readonly Grant[]): readonly Grant[] {
    for (const grant of grants) {
      const home = this.company.homeOf(grant);
      // The company's own people and departments need no circle and may get rights above
      // downloading.
      if (home === this.company) continue;
      if (!home || grant.circle !== circleId)
        throw new Refusal(DriveResult.noExternalContacts, `${grant.to} ${grant.id} is not of this company`);
      if (isStronger(grant.right, AuthType.kDownload)) throw new Refusal(DriveResult.notAllowed, "guests only read");
    }
    return grants;
  }

  private isSeen(space: Space, member: Member): boolean {
    return this.company.rightIn(space, member) !== AuthType.kNoAuth;
  }

  private watchersOf(space: Space): ReadonlySet<Member> {
    // A fresh set each time, so one taken before a change still shows the earlier state.
    return new Set(this.company.members.filter((member) => this.isSeen(space, member)));
  }

  private tell(type: number, by: Member, place: Space, reaches = (member: Member) => this.isSeen(place, member)): void {
    // Calls the imported function, not this method, which only fills in who is reached: by default
    // whoever sees the space.
    tell(this.company, { type, by: by.vid, place, reaches });
  }

  /** To those who gain or lose sight of it, the space itself comes or goes. */
  private tellOfRights(type: number, by: Member, space: Space, couldSee: ReadonlySet<Member>): void {
    const sees = this.watchersOf(space);
    // The three groups never overlap. If A and B could see the space and now B and C do, B hears
    // of the change itself, C that a space was added, and A that it was taken away.
    this.tell(type, by, space, (member) => couldSee.has(member) && sees.has(member));
    this.tell(NoticeType.spaceAdded, by, space, (member) => !couldSee.has(member) && sees.has(member));
    this.tell(NoticeType.spaceTakenAway, by, space, (member) => couldSee.has(member) && !sees.has(member));
  }

  /**
   * Every later change of a space's grants in this class passes here, so that version and time
   * move with them.
   */
  private setGrants(space: Space, grants: readonly Grant[]): void {
    space.grants = grants;
    space.grantsVersion++;
    space.changedAtS = nowS();
  }
}
