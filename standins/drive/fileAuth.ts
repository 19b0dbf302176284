/*
 * Answers what a member may do with an entry and who else may, and takes changes to that. Reading
 * turns company rights and the entry's access record into the permission dialog's shape; saving
 * goes the other way, from the dialog's JSON through `readSetting` to an `Access` for
 * `access.save`. `extraLists` ties both directions together: its names sort grants into lists on
 * the way out and label them on the way in. No state is kept here, it all belongs to the world.
 */
import { parse, parseNumberAndBigInt } from "lossless-json";
import { Vorlix_FileAuthFunc as Func } from "@/common/wire/fileServices";
import { OperationCodes as codes, RoleCodes, SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { accessOf } from "../company/accessChanges";
import { Refusal, type Company } from "../company/company";
import { operationsOf, type Grant } from "../company/rights";
import { Space, type Access, type Entry, type LinkSettings } from "../company/space";
import { findDocument } from "../documents/findDocument";
import type { World } from "../world";
import { byFunc, done, memberEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood } from "./form";
import { describeGrant, describeMembers, describeRole } from "./records";

const authFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  file_id: "text",
  doc_id: "text",
  file_ids: "list",
  setting: "text",
  mtime: "number",
  task_id: "text",
  auth: "number",
} as const;

/**
 * `disk/fileauth`: what a member may do with a file, folder or online document, and who else may. Besides `func`, `vid` and
 * `corp_id`, with `Vorlix_FileAuthFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetFileAuth | `file_id` or `doc_id` | `auth can_modify_share_auth can_get_share_url from_external_corp` |
 * | kGetFileRoleInfo | `file_ids` | `role_list[{file_id, role_info}]`, without those closed to the member |
 * | kGetFileAuthSetting | `file_id` or `doc_id` | `auth from_share_space share_auth role_info space_info` |
 * | kSetFileAuth | `file_id` or `doc_id`, `setting`, `mtime` | `share_auth conflict_auth_list{items[{type, id}]} notify_add_member` |
 * | kApproveFileAuth | `task_id auth` (255 rejects) | empty |
 *
 * `role_info` is `{role: {type, auth}, allow_operations[]}`. `setting` is the permission dialog's JSON text as it stands,
 * `mtime` the one of the `share_auth` that it was made from: another one by now gives -9055. Without the right: -28010.
 */
export function fileAuthEndpoints(world: World): Endpoints {
  const { company, access, spaces } = world;
  return {
    "disk/fileauth": memberEndpoint(authFields, (fields, member) => {
      const { file_id: id = "", doc_id: docId } = fields;
      // A function, because some of the functions below are sent neither id and must not run the
      // lookup. A `doc_id` that is not empty wins over `file_id`. Every call looks the entry up
      // anew.
      const entry = (): Entry => (docId ? findDocument(company, member, docId).entry : company.entryFor(member, id));
      return byFunc(fields.func, {
        [Func.kGetFileAuth]: () => {
          const right = company.rightOn(entry(), member);
          // The share operation decides both flags below, except that an entry asked for by
          // `doc_id` gets its link without it.
          const canShare = operationsOf(right).includes(codes.kOperation_SpaceObjShare);
          return {
            auth: right,
            can_modify_share_auth: canShare,
            can_get_share_url: canShare || docId !== undefined,
            from_external_corp: false,
          };
        },
        [Func.kGetFileRoleInfo]: () => {
          // Unknown ids and entries that the member cannot see drop out without an error, so the
          // reply may be shorter than `file_ids`. Each row carries its `file_id` because positions
          // do not match.
          const seen = fields.file_ids.flatMap((id) => company.entry(id) ?? []).filter((asked) => company.sees(member, asked));
          return { role_list: seen.map((asked) => ({ file_id: asked.id, role_info: describeRole(world, member, asked) })) };
        },
        [Func.kGetFileAuthSetting]: () => {
          const { space } = entry();
          // For a document in a list this is the creator's own space, so `space_info` may describe
          // another space than the one that `from_share_space` is judged by. That flag is true
          // when the member has no right in the entry's space itself.
          const home = homeOf(company, entry());
          return {
            auth: company.rightOn(entry(), member),
            from_share_space: company.rightIn(space, member) === AuthType.kNoAuth,
            share_auth: describeAccess(world, entry()),
            role_info: describeRole(world, member, entry()),
            space_info: {
              space_id: home.id,
              name: home.name,
              type: home.type,
              create_corp_id: company.id,
              auth_list: describeMembers(company, home),
            },
          };
        },
        [Func.kSetFileAuth]: () => {
          // A missing `setting` becomes empty text, which is no JSON and is therefore refused. A
          // missing `mtime` counts as 0.
          const changed = readSetting(fields.setting ?? "", fields.mtime ?? 0);
          // Has to be read ahead of the save, as the newly added are found by comparing with the
          // list that stood before it.
          const before = accessOf(entry()).extra;
          const conflicts = access.save(member, entry(), changed);
          // Compared by id alone, so someone whose right merely changed is not new. With 5 and 6
          // before and 5 and 7 now, only 7 is added.
          const added = changed.extra.filter(({ id }) => !before.some((known) => known.id === id));
          return {
            share_auth: describeAccess(world, entry()),
            conflict_auth_list: { items: conflicts.map(({ to, id }) => ({ type: to === "member" ? 1 : 2, id })) },
            notify_add_member: spaces.tells(added),
          };
        },
        // A request without `auth` is decided with kNoAuth.
        [Func.kApproveFileAuth]: () => done(access.decide(member, fields.task_id ?? "", fields.auth ?? AuthType.kNoAuth)),
      });
    }),
  };
}

/** A document that lies in lists alone belongs where its creator keeps their own. */
function homeOf(company: Company, { space, facts }: Entry): Space {
  // Both conditions must hold to leave the entry's space: it is one of the two list spaces, and
  // the creator is still found among the members. Otherwise the space itself is the answer.
  const isList = space.type === SpaceType.spaceDocCreate || space.type === SpaceType.spaceDocOpen;
  const creator = isList && company.members.find(({ vid }) => vid === facts.creator);
  return creator ? company.ownSpace(creator, SpaceType.spaceSelf) : space;
}

const describeExtra = ({ id, right, by }: Grant) => ({ id, auth: right, from_vid: by });

/** Whom the permission dialog's lists name. */
const extraLists = {
  vid_list: "member",
  party_list: "department",
  inner_vid_list: "member",
  room_list: "other",
  tk_list: "other",
  external_vid_list: "other",
} as const satisfies Readonly<Record<string, Grant["to"]>>;
/**
 * Grants of these two lists carry no `list` name; those of the other lists keep theirs. Without it
 * a grant could not return to its list, because `vid_list` and `inner_vid_list` both hold members
 * and three lists share "other".
 */
const usualLists: readonly string[] = ["vid_list", "party_list"];
/**
 * A member grant without `list` belongs to `vid_list`, one with `list` "inner_vid_list" to that
 * list. This must mirror how `readSetting` labels grants, or saved ones would vanish from the
 * dialog.
 */
const isIn =
  (name: string, to: Grant["to"]) =>
  (grant: Grant): boolean =>
    grant.to === to && grant.list === (usualLists.includes(name) ? undefined : name);

/**
 * `link` is spread first, so the keys written after it would win over any of the same name.
 */
function describeAccess({ company }: World, entry: Entry): object {
  // `limits` left undefined means that the entry inherits. An empty array is a limit as well:
  // `inherit` is then false and the list of grants stays empty instead of falling back to those
  // from above.
  const { mtime, limits, extra, link } = accessOf(entry);
  const above = entry.place;
  const isTop = above instanceof Space;
  const aboveGrants = isTop ? above.grants : (accessOf(above).limits ?? above.space.grants);
  return {
    ...link,
    mtime,
    creater_vid: entry.facts.creator,
    enable_corp_external_admin: company.settings.canShareOutside,
    external_expire_admin: company.settings.outsideLinkDays,
    show_water_mark_admin: company.settings.forcesWatermark,
    in_share_external_white_list: company.settings.keepsDocumentsIn && entry.facts.docId !== "",
    father_auth_info: {
      inherit: !limits,
      name: isTop ? above.name : above.facts.name,
      from_space: isTop,
      co_auth_list: {
        items: (limits ?? aboveGrants).map((grant) => describeGrant(company, grant)),
        quit_vid: entry.space.quitVids,
      },
    },
    extra_auth_list: Object.fromEntries(
      Object.entries(extraLists).map(([name, to]) => [name, extra.filter(isIn(name, to)).map(describeExtra)]),
    ),
  };
}

/** An entry of the dialog's lists: it keeps ids as text. */
type Listed = {
  /**
   * A quoted id stays text and a bare whole number arrives as bigint. `BigInt` takes both and
   * keeps digits that a number would round beyond 2^53.
   */
  readonly id: string | bigint;
  readonly auth: bigint;
  readonly type?: unknown;
  /**
   * When absent, empty text or a bare zero, the grant gets no `circle`.
   */
  readonly circle_id?: string | bigint;
};

/**
 * The shape is only asserted by a cast after parsing, not checked. A missing `father_auth_info`,
 * for example, shows itself as an exception while `readSetting` reads it.
 */
type Setting = Readonly<Record<keyof LinkSettings, boolean | bigint>> & {
  readonly extra_auth_list: Readonly<Record<string, readonly Listed[]>>;
  readonly father_auth_info: { readonly inherit: boolean; readonly co_auth_list: { readonly items: readonly Listed[] } };
};

/**
 * Parsing and conversion share one `try`, so broken JSON, a missing record and an id that `BigInt`
 * rejects all end in the same refusal.
 */
function readSetting(text: string, mtime: number): Access {
  try {
    // Whole numbers come out as bigint, which is why rights and types pass through `Number` before
    // they are stored or compared.
    const setting = parse(text, null, parseNumberAndBigInt) as Setting;
    const { extra_auth_list: extra, father_auth_info: father } = setting;
    // Takes the kind of grantee and the list name first and the listed entry second, so that the
    // result can be handed straight to `map`.
    const grant =
      (to: Grant["to"], list?: string) =>
      ({ id, auth, circle_id: circle }: Listed): Grant => ({
        to,
        id: BigInt(id),
        right: Number(auth),
        ...(list && { list }),
        ...(circle && { circle: BigInt(circle) }),
      });
    // A bigint never strictly equals a number, so the type is converted first. Whatever is not the
    // department role, a missing type included, is read as a member.
    const limits = father.co_auth_list.items.map((listed) =>
      grant(Number(listed.type) === RoleCodes.kSpaceInternalParty ? "department" : "member")(listed),
    );
    // The `limits` key is left out entirely when the dialog inherits, since `describeAccess` reads
    // its absence as inheriting. The items are converted even then, so a malformed one is refused
    // either way. Extra lists that were not sent count as empty, and names outside `extraLists`
    // are ignored.
    return {
      mtime,
      ...(father.inherit ? {} : { limits }),
      extra: Object.entries(extraLists).flatMap(([name, to]) =>
        (extra[name] ?? []).map(grant(to, usualLists.includes(name) ? undefined : name)),
      ),
      link: {
        enable_corp_internal: setting.enable_corp_internal === true,
        internal_auth: Number(setting.internal_auth),
        enable_corp_external: setting.enable_corp_external === true,
        external_auth: Number(setting.external_auth),
        show_water_mark: setting.show_water_mark === true,
        enable_readonly_ability: setting.enable_readonly_ability === true,
        approve_only_by_admin: setting.approve_only_by_admin === true,
      },
    };
  } catch (error) {
    throw new Refusal(notUnderstood, `"setting" is not the dialog's: ${String(error)}`);
  }
}
