/*
 * Serves the company's directory of departments and members, both for reading and for changing it.
 * A client asks which nodes changed since its version, then sends nodes back and gets one patch
 * for each, as JSON or as a protobuf message. `patchOf` builds these patches from the directory as
 * it stands, and the management endpoints use it for their replies, so there it has to run after
 * the change. Smaller requests for friends, recent contacts and invitations are answered beside
 * these.
 */
import { gunzipSync } from "node:zlib";
import { parse, parseNumberAndBigInt } from "lossless-json";
import { loadSchema } from "@/proto/loadSchema";
import {
  Hxcorplogic_ArchNodeType as NodeType,
  Vorlix_AddrMemberMgrFunc as AddrMemberFunc,
  Vorlix_ArchNodeFunc as ArchNodeFunc,
  Vorlix_ListFunc as ListFunc,
  Vorlix_MemberMgrFunc as MemberFunc,
  Vorlix_PartyFunc as PartyFunc,
  Vorlix_PartyMgrFunc as PartyMgrFunc,
  Vorlix_PartyReturnType as ReplyKind,
} from "@/common/wire/directory";
import { DriveResult } from "@/common/wire/results";
import { Refusal, type Member } from "../company/company";
import type { DirectoryNode, MemberFacts } from "../company/directoryChanges";
import type { World } from "../world";
import { byFunc, done, memberEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood, readRecord, type Fields } from "./form";
import { avatarUrl } from "./records";

/**
 * `vid` and `partyid` together name a node. With `vid` 0 it is the department itself, otherwise
 * the member's place in that department, so a member of two departments has two nodes.
 */
const node = { type: "number", vid: "id", partyid: "id", seq: "id", corpid: "id", is_delete: "flag" } as const;
const nodeList = { nodes: [node] } as const;
/**
 * The two ids are all that `patchOf` needs, so it takes nodes read from JSON, nodes decoded from
 * protobuf and pairs put together here.
 */
type Asked = Pick<Fields<typeof node>, "vid" | "partyid">;

const partyFields = {
  func: "number",
  corpid: "id",
  vid: "id",
  cli_version: "text",
  limit: "number",
  no_fast_reject: "flag",
  node_list: [node],
  is_simplified: "flag",
  use_gzip: "flag",
  node_list_gzip: "text",
  arch_node_list: nodeList,
  return_type: "number",
} as const;

const archNodeFields = { func: "number", corpid: "id", vid: "id", data: "text" } as const;

const listFields = {
  func: "number",
  corpid: "id",
  corp_id: "id",
  vid: "id",
  limit: "number",
  search_key: "text",
} as const;

const account = {
  vid: "id",
  alias: "text",
  userid: "text",
  image: "text",
  gender: "number",
  tel: "text",
  position: "text",
  mobile: "text",
  status: "id",
  name: "text",
  country_code: "text",
  uin: "id",
  addr: "text",
  attr: "id",
  corpid: "id",
  hxunionid: "text",
  tkidhash: "text",
  gid: "id",
  b_can_update_userid: "flag",
  english_name: "text",
} as const;

const memberFields = {
  func: "number",
  corp_id: "id",
  vid: "id",
  account,
  party_ids: "list",
  vids: "list",
  get_vid: "id",
  op: "number",
  party_id: "id",
} as const;

const departmentFields = {
  func: "number",
  corp_id: "id",
  vid: "id",
  party_name: "text",
  party_ids: "list",
  party_id: "id",
  parent_party_id: "id",
  op: "number",
} as const;

/** On the consumer messenger. */
const friends = ["周舟", "Mia Fontaine", "老陈"].map((name, place) => ({ unionid: `friend-${place + 1}`, name, avatar: "" }));

/**
 * The company's directory. `disk/party` with `Vorlix_PartyFunc`, besides `func`, `corpid` and `vid`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetArchChange | `cli_version limit` | `get_change_resp{cli_version, node_list[{type, vid, partyid, seq, corpid, is_delete}], has_more, is_whole}` |
 * | kGetArchNodeData | `use_gzip node_list_gzip return_type` | `get_data_resp{patch_list[], delay_second}`, or `HXCORPLOGIC.GetArchNodeDataRsp` |
 *
 * `cli_version` is the last change that the client has; `is_whole` tells that this one is not known here, so that the list
 * begins anew. `node_list_gzip` is the Base64 text of gzipped JSON, `{nodes: []}`. `disk/arch_node` answers the same for a
 * Base64 `ArchNodeList` with `ArchNodeData`. Patches come in the order of the nodes.
 */
export function directoryEndpoints(world: World): Endpoints {
  const { company, directory, sessions } = world;

  const describeNode = ({ type, vid, partyid, seq, isRemoved }: DirectoryNode) => ({
    type,
    vid,
    partyid,
    seq,
    corpid: company.id,
    is_delete: isRemoved,
  });

  // The department comes as an argument because a member can be in several, and each place has its
  // own patch. `main_partyid` is the first of the member's departments whichever one was asked
  // for. `disp_order` is the last two digits of the id: 1234 gives 34.
  const describeMember = (member: Member, partyid: bigint) => ({
    name: member.name,
    english_name: member.englishName,
    emailaddr: member.email,
    mobile: member.mobile,
    iconurl: avatarUrl(world.origin, member),
    job: member.jobTitle,
    main_partyid: member.departmentIds[0],
    // Administrators stand above the others.
    partymember_order: company.isAdministrator(member) ? 10 : 0,
    disp_order: member.vid % 100n,
    position: member.more?.position,
    gender: Number(member.more?.gender ?? 0),
    acctid: member.more?.account,
    phone: member.more?.phone,
    address: member.more?.address,
    internation_code: member.more?.countryCode,
    partyid,
  });

  const describeDepartment = (id: bigint) => {
    // An unknown department gets an empty name and parent 0 instead of an error.
    const { name, parentId } = company.department(id) ?? { name: "", parentId: 0n };
    // The line is counted less one: a line of one id gives level 0, a line of three gives level 2.
    const level = [...company.lineOf(id)].length - 1;
    return { parentid: parentId, party_name: name, type: 1, status: 1, level, disp_order: 1 };
  };

  // Answers every node asked for, so that the reply stays in step with the request. A node that is
  // unknown or removed gives a patch marked deleted, with its ids but none of its facts; an
  // unknown one has `seq` 0.
  const patchOf = ({ vid = 0n, partyid = 0n }: Asked) => {
    const found = directory.node(vid, partyid);
    const member = company.member(vid);
    const is_delete = !found || found.isRemoved;
    const place = { corpid: company.id, partyid };
    const common = { seq: found?.seq ?? 0, is_delete };
    // Without a member's id the node is a department, and the patch has `department` in place of
    // `member`.
    if (vid === 0n) {
      const department = { ...place, ...(is_delete ? {} : describeDepartment(partyid)) };
      return { ...common, node_type: NodeType.E_ARCH_NODE_DEPARTMENT, department };
    }
    // The member is tested as well as the node, so a node whose member the company doesn't know
    // gives ids alone.
    const facts = member && !is_delete ? describeMember(member, partyid) : {};
    return { ...common, node_type: NodeType.E_ARCH_NODE_USER, member: { uin: vid, ...place, ...facts } };
  };

  const changesSince = (version: string, limit: number): object => {
    // An empty version becomes 0, which asks for the changes from the beginning.
    const from = Number(version);
    const known = directory.changesAfter(from, limit);
    // When the directory doesn't know the version, the list starts again from 0 and `is_whole`
    // becomes true. The last fallback keeps the reply well formed if that gives nothing either.
    const { nodes, upTo } = known ?? directory.changesAfter(0, limit) ?? { nodes: [], upTo: 0 };
    // A full page counts as having more, since nothing here looks past it. If the changes end
    // exactly at the limit, the client learns so only from its next call.
    return {
      cli_version: String(upTo),
      node_list: nodes.map(describeNode),
      has_more: nodes.length === limit,
      is_whole: !known,
    };
  };

  // Packs patches into the named message, which must have a `patch_list` field. `fromObject`
  // passes over properties that the schema lacks, so a patch field renamed on one side only would
  // vanish without an error.
  const encode = async (message: string, patches: readonly object[]): Promise<Buffer> => {
    const type = (await loadSchema()).lookupType(message);
    return Buffer.from(type.encode(type.fromObject({ patch_list: patches })).finish());
  };

  // Both management endpoints call this before they look at `func`, so it also covers
  // kGetMemberInfo, which changes nothing.
  const demandManager = (by: Member): void => {
    if (!company.isAdministrator(by)) throw new Refusal(DriveResult.notAllowed, "the member does not manage the company");
  };

  return {
    "disk/party": memberEndpoint(partyFields, (fields) =>
      byFunc(fields.func, {
        [PartyFunc.kGetArchChange]: () => ({ get_change_resp: changesSince(fields.cli_version ?? "", fields.limit ?? 0) }),
        [PartyFunc.kGetArchNodeData]: () => {
          if (!fields.use_gzip) throw new Refusal(notUnderstood, "the node list comes compressed");
          const json = gunzipSync(Buffer.from(fields.node_list_gzip ?? "", "base64")).toString();
          // Whole numbers are read as bigint because ids can exceed what a number holds exactly:
          // `JSON.parse` would turn 9007199254740993 into 9007199254740992 and so name another
          // node.
          const { nodes } = readRecord(parse(json, null, parseNumberAndBigInt), nodeList, "node_list_gzip");
          const patch_list = nodes.map(patchOf);
          // One branch gives a promise of bytes and the other a plain object.
          return fields.return_type === ReplyKind.kReturnPbBinary
            ? encode("HXCORPLOGIC.GetArchNodeDataRsp", patch_list)
            : { get_data_resp: { patch_list, delay_second: 0 } };
        },
      }),
    ),

    "disk/arch_node": memberEndpoint(archNodeFields, ({ func, data = "" }) =>
      byFunc(func, {
        [ArchNodeFunc.kArchNodeByPb]: async () => {
          const type = (await loadSchema()).lookupType("ArchNodeList");
          // The options ask for 64-bit ids as bigint and fill in absent fields. `patchOf` compares
          // `vid` with 0n, which a plain 0 would not equal, and `nodes` has to be a list even when
          // none were sent.
          const list = type.toObject(type.decode(Buffer.from(data, "base64")), { longs: BigInt, defaults: true });
          return encode("ArchNodeData", (list as Fields<typeof nodeList>).nodes.map(patchOf));
        },
      }),
    ),

    "disk/list": memberEndpoint(listFields, ({ func, limit, search_key: key = "" }, by) =>
      byFunc(func, {
        [ListFunc.kListTkFriend]: () => ({
          tkfriend_list: { items: friends.filter(({ name }) => name.toLowerCase().includes(key.toLowerCase())) },
        }),
        [ListFunc.kListRecentContacts]: () => {
          // Written as for a pattern: "/" before signs that stand for themselves, single quotes twice.
          const wanted = key.replaceAll("''", "'").replace(/\/(.)/g, "$1").toLowerCase();
          // The cut to twenty comes before the caller is left out, so a caller among the first
          // twenty members leaves nineteen.
          const recent = company.members.slice(0, 20).filter((member) => member !== by);
          // The line break between the two names keeps a key from matching across the end of one
          // and the start of the other. An empty key matches everybody.
          const found = recent.filter(({ name, englishName }) => `${name}\n${englishName}`.toLowerCase().includes(wanted));
          const describe = (member: Member): object => {
            const { vid, name, englishName } = member;
            return { vid, name, alias: englishName, avatar: avatarUrl(world.origin, member) };
          };
          // The limit applies to the matches, not to the members searched; without one all matches
          // stay.
          return { recent_list: { items: found.slice(0, limit).map(describe) } };
        },
      }),
    ),

    "disk/member_mgr": memberEndpoint(
      { func: "number", corpid: "id", corp_id: "id", vid: "id", invite_unionid: "list" },
      ({ func, invite_unionid: invited }) =>
        byFunc(func, {
          [AddrMemberFunc.kInviteTkFriend]: () => {
            // A single unknown id refuses the whole request. The count below is the length of the
            // list, so an id sent twice counts twice.
            const stranger = invited.find((id) => !friends.some(({ unionid }) => unionid === id));
            if (stranger !== undefined) throw new Refusal(notUnderstood, `${stranger} is no friend`);
            return { invited_count: invited.length };
          },
        }),
    ),

    "disk/invite": memberEndpoint({ corpid: "id", vid: "id" }, () => {
      const code = company.codeOf("invitation");
      return {
        invite_url: `${world.origin}/disk/mngpage?invitation=${code}`,
        invite_qrcode_url: `${world.origin}/disk/invitation/${code}.svg`,
      };
    }),

    "disk/partymgr": memberEndpoint(departmentFields, (fields, by) => {
      demandManager(by);
      const { party_name: name = "", party_id: id = 0n, parent_party_id: parentId = 0n, party_ids: ids } = fields;
      // Has to be called after the change, since the patch is read back from the directory. `vid`
      // 0 makes it a department's patch.
      const answer = (partyid: bigint): object => ({ party_id: partyid, patch_list: [patchOf({ vid: 0n, partyid })] });
      return byFunc(fields.func, {
        [PartyMgrFunc.kAddParty]: () => answer(directory.addDepartment(name, parentId).id),
        [PartyMgrFunc.kUpdateParty]: () => {
          directory.changeDepartment(id, { name, parentId });
          return answer(id);
        },
        // The ids of a list come as text, while the directory works with bigint.
        [PartyMgrFunc.kDelParty]: () => done(ids.forEach((one) => directory.removeDepartment(BigInt(one)))),
      });
    }),

    "disk/membermgr": memberEndpoint(memberFields, (fields, by) => {
      demandManager(by);
      // The same field means different things by `func`: the departments that a member is to have
      // when added or updated, those to leave when deleted, and those to describe for
      // kGetMemberInfo.
      const departmentIds = fields.party_ids.map(BigInt);
      const places = (vid: bigint, ids: readonly bigint[]): object => ({
        vid,
        patch_list: ids.map((partyid) => patchOf({ vid, partyid })),
      });
      return byFunc(fields.func, {
        [MemberFunc.kAddMember]: () => {
          const member = directory.addMember({ ...readAccount(fields.account), jobTitle: "", departmentIds });
          return places(member.vid, member.departmentIds);
        },
        [MemberFunc.kUpdateMember]: () => {
          // This is the member being changed; the `vid` beside `account` is not read here.
          const vid = fields.account?.vid ?? 0n;
          const facts = readAccount(fields.account);
          const before = company.member(vid);
          // The number is held fast only while that member is signed in. `readAccount` turns a
          // missing number into empty text, so leaving it out counts as a change for a member who
          // has one.
          if (before && before.mobile !== facts.mobile && sessions.isSignedIn(before))
            throw new Refusal(DriveResult.mobileInUse, "the member signs in with the mobile number");
          // Unlike adding, this passes no `jobTitle`, so the request sets none.
          return places(vid, directory.changeMember(vid, { ...facts, departmentIds }).departmentIds);
        },
        [MemberFunc.kDelMember]: () => {
          for (const vid of fields.vids.map(BigInt)) {
            // Deleting takes members out of the named departments, and out of the company only
            // when none remain. For a member of 2 and 5, naming 5 leaves 2 and changes the member;
            // naming both leaves nothing and removes the member. An unknown id also leaves nothing
            // and goes to `removeMember`.
            const left = company.member(vid)?.departmentIds.filter((id) => !departmentIds.includes(id)) ?? [];
            if (left.length > 0) directory.changeMember(vid, { departmentIds: left });
            else directory.removeMember(vid);
          }
          return { del_vids: fields.vids };
        },
        [MemberFunc.kGetMemberInfo]: () => places(fields.get_vid ?? 0n, departmentIds),
      });
    }),
  };
}

/**
 * Maps the wire's account to the directory's facts. The email address is taken from `alias`, and
 * `gender` is kept as text, which `describeMember` turns back into a number. Departments and job
 * title are left to the callers, because adding and updating treat them differently.
 */
const readAccount = (form: Fields<typeof account> | undefined): Omit<MemberFacts, "departmentIds" | "jobTitle"> => ({
  name: form?.name ?? "",
  englishName: form?.english_name ?? "",
  email: form?.alias ?? "",
  mobile: form?.mobile ?? "",
  more: {
    account: form?.userid,
    position: form?.position,
    gender: String(form?.gender ?? 0),
    phone: form?.tel,
    address: form?.addr,
    countryCode: form?.country_code,
  },
});
