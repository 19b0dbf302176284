/*
 * Tells the client who the member is, which companies they belong to and how much space is used.
 * The same person can be a member in several worlds, each time with another membership but the
 * same `uinOf`, so the account replies go by that number. Profiles and statistics stay within the
 * company of this world. Sizes are added up on every request, and nothing is changed here.
 */
import { invitedAccount, Vorlix_GetInfoFunc as InfoFunc, Vorlix_HomeFunc as Func } from "@/common/wire/account";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { SpaceType } from "@/common/wire/spaces";
import { isShared, type Member } from "../company/company";
import { uinOf } from "../company/directory";
import { entryId, ownFolders } from "../company/entryFacts";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { avatarUrl, sizeOf } from "./records";

const homeFields = { func: "number", corpid: "id", vid: "id", seq: "number", wakeup: "flag" } as const;
const infoFields = { func: "number", vid: "id", corpid: "id", vids: "list" } as const;

const hasJoined = 1;

/**
 * 107,374,182,400 bytes. Reported as a ceiling only; nothing here enforces it.
 */
const ownCapacityBytes = 100 * 1024 ** 3;
/**
 * 54,975,581,388,800 bytes, far below 2^53, so plain numbers stay exact in the subtraction further
 * down.
 */
const companyCapacityBytes = 50 * 1024 ** 4;

/** The member's account and company. */
export function homeEndpoints(world: World): Endpoints {
  const { company, worlds, filehub } = world;
  const account = (member: Member) => ({ uin: uinOf(member), nickname: member.name, avatar: "", mobile: member.mobile });
  // The first department stands for the member throughout. A member without one has no `partyid`,
  // and the lookup falls back to id 0.
  const describeMember = (member: Member): object => ({
    vid: member.vid,
    icon_url: avatarUrl(world.origin, member),
    gender: 0,
    partyid: member.departmentIds[0],
    main_partyid: member.departmentIds[0],
    department: company.department(member.departmentIds[0] ?? 0n)?.name,
    name: member.name,
    english_name: member.englishName,
    email: member.email,
    mobile: member.mobile,
    job_title: member.jobTitle,
    corpid: company.id,
  });

  return {
    "disk/home": memberEndpoint(homeFields, ({ func }, member) =>
      byFunc(func, {
        // One row for each membership with the same `uinOf`, across all worlds. Someone who is in
        // two companies gets two rows, each with its own `corpid` and `vid`.
        [Func.kGetBriefInfo]: () => ({
          account: account(member),
          corp_list: worlds.flatMap(({ company: { id: corpid, name, members, settings } }) =>
            members
              .filter((one) => uinOf(one) === uinOf(member))
              .map(({ vid, isInvited }) => ({
                name,
                corpid,
                vid,
                logo: "",
                acct_type: isInvited ? invitedAccount : hasJoined,
                is_personal_corp: settings.isPersonal,
              })),
          ),
        }),
        [Func.kGetDetailInfo]: () => ({ account: account(member) }),
        // Taken from the first world whichever one is asked, so a person gets the key from the
        // same company everywhere.
        [Func.kGetUinClientDBKey]: () => ({ ukey: worlds[0]?.company.directoryKey(uinOf(member)) }),
      }),
    ),

    "disk/getinfo": memberEndpoint(infoFields, ({ func, vids }, member) =>
      byFunc(func, {
        [InfoFunc.kGetProfile]: () => ({
          members: vids.flatMap((vid) => {
            // The ids arrive as text, and `BigInt` would throw on letters. Such an id is left out
            // of the reply just like an unknown one.
            const found = /^\d+$/.test(vid) ? company.member(BigInt(vid)) : undefined;
            return found ? describeMember(found) : [];
          }),
        }),
        [InfoFunc.kGetVidKey]: () => ({ key: company.codeOf(`member key, ${member.vid}`) }),
      }),
    ),

    "disk/getcorpstatistic": memberEndpoint({ corp_id: "id", vid: "id" }, (_fields, member) => {
      const own = company.ownSpace(member, SpaceType.spaceSelf);
      // Adds up only the shared spaces that this member has; their own space is reported
      // separately. The starting 0 covers a member without shared spaces.
      const usedBytes = company
        .spacesOf(member)
        .filter(isShared)
        .map(sizeOf)
        .reduce((sum, bytes) => sum + bytes, 0);
      // The two folder ids are computed without checking that the folders exist. `filehub_path`
      // must be built from the same parts as in `filehubEndpoints`, which finds the folder by that
      // id.
      return {
        self_space_capacity: sizeOf(own),
        max_self_capacity: ownCapacityBytes,
        cur_corp_capacity: usedBytes,
        max_corp_capacity: companyCapacityBytes,
        user_total_capacity: ownCapacityBytes,
        rest_capacity_all: companyCapacityBytes - usedBytes,
        rest_capacity_free: 0,
        rest_capacity_vip: companyCapacityBytes - usedBytes,
        capacity_unlimited: false,
        acct_type: hasJoined,
        is_vip: true,
        vip_expired: false,
        doc_default_path: entryId(own, EntryType.kEntryDir, ownFolders.documents),
        filehub_path: entryId(own, EntryType.kEntryDir, ownFolders.filehub),
        filehub_expire_time: filehub.expireTimeOf(member),
      };
    }),
  };
}
