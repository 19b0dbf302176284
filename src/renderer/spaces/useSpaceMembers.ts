/*
 * Loads one space, changes its members and their levels, and saves its settings. Each change goes
 * through requestCGI, which adds the ids of the member and the company, hands the answer to take,
 * and turns a failure into a message and a false result. take writes to the store, and space,
 * isManager and setting are computed from there, so they follow without a second copy. Changes of
 * settings wait in a queue and are shown as made until their turn is over.
 */
import { computed, shallowRef } from "vue";
import type { SecureSetting } from "@/common/contract/rights";
import type { ChosenMember, MemberListChange, SpaceInfo } from "@/common/contract/roomManager";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { DriveResult } from "@/common/wire/results";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { AuthType, AuthTypeWeights, SpaceMgrFunc, SpacePermissionReportNames } from "@/renderer/items/DriveConstants";
import { useRefusalNote } from "@/renderer/platform/useFailureNote";
import { useI18n } from "@/renderer/i18n/i18n";
import {
  belongsToLinkedCompany,
  keyOfEntry,
  MemberType,
  type ListedEntry,
  type TreeEntry,
} from "@/renderer/members/authMemberTree";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { formatSpace } from "@/renderer/items/formatSpace";
import { useStore } from "@/renderer/platform/useStore";

/**
 * requestCGI fills in these three ids itself, so callers name only what changes.
 */
type Change = Omit<MemberListChange, "corpid" | "vid" | "room_id">;
/** What a change is called when too many are reached for each to be told. */
const tooManyToTell = {
  change: { title: "修改权限", message: "本次修改人数过多，为减少打扰，将不会向被修改者发送消息通知" },
  add: { title: "添加成员", message: "本次添加人数过多，为减少打扰，将不会向被添加者发送消息通知" },
} as const;

const { auth_list: reportNames } = SpacePermissionReportNames;
const logger = new Logger("useSpaceMembers");
/**
 * A level missing from the table weighs -1, so that comparisons still have a number to work on.
 */
const weightOf = (level: number): number => AuthTypeWeights[level] ?? -1;
/**
 * Whatever is not a leaf of the tree counts as a department.
 */
const typeOf = ({ leaf }: TreeEntry): number => (leaf ? MemberType.colleague : MemberType.department);

/** The members of a space and its settings. The page's record of the space is the only copy: each answer goes there. */
export function useSpaceMembers(spaceId: string) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const { alert, toast } = useMessages();
  const { translate } = useI18n();
  const tellRefusal = useRefusalNote();

  /** Nothing once the space is gone. */
  const space = computed(() => store.state.folder.spaceList.find(({ id }) => id === spaceId));
  // Also false while the store holds no such space.
  const isManager = computed(() => space.value?.operatorAuth === AuthType.kManage);

  // Drops an empty answer, and one that arrives after the space has left the store. The stored
  // record goes to formatSpace together with the answer.
  function take(answer: SpaceInfo | undefined): void {
    if (!answer || !space.value) return;
    const item: SpaceItem = formatSpace(answer, space.value);
    store.commit("folder_updateSpaceList", { action: "updateSpace", params: { spaceId, space: item } });
  }

  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  /** Only this request brings the link with which others can join. */
  async function load(): Promise<void> {
    state.value = "loading";
    try {
      take(await Api.getRoomAuthInfoByRoomId(spaceId));
      state.value = "ready";
    } catch (error) {
      logger.error("fetchLastData err:", error);
      state.value = "failed";
    }
  }

  // Not awaited, so a report does not hold up the change it tells of.
  const report = (itemname: string): void =>
    void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid }, { biz: "space_operate" });

  // The code of the error decides how it is told: a dialog for what is not allowed, a toast for a
  // list that has changed, and the general refusal note for the rest. The dialog is awaited, so
  // the refresh below starts only after it has been answered.
  async function tellFailure(error: unknown): Promise<void> {
    const { code, message = "" } = error as { readonly code?: number; readonly message?: string };
    const { notAllowed, memberNotAddable, memberListChanged } = DriveResult;
    if (code === notAllowed || code === memberNotAddable) {
      const title = code === memberNotAddable ? "添加成员失败" : "提示";
      await alert({ title, message: message || "请稍后再试", confirmButtonText: "确认" });
    } else if (code === memberListChanged) {
      toast({ type: "error", message: `${translate("修改失败，成员列表已发生变更")} ${code}` });
    } else tellRefusal(error);
    // The member has seen something that no longer holds.
    if (code === notAllowed || code === memberListChanged) take(await Api.updateRoomInfoByRoomId(spaceId).catch(() => undefined)); // logged there
  }

  /** False when it has failed; the member knows by then. */
  async function requestCGI(change: Change, kind: keyof typeof tooManyToTell = "change"): Promise<boolean> {
    const { corpid, vid } = Logic.getCorpInfo();
    try {
      const answer = await Api.updateAuthList({ corpid, vid, room_id: spaceId, ...change });
      take(answer);
      // Only a plain false counts; an answer without this field shows nothing. The dialog is not
      // awaited, so the caller learns of the success at once.
      if (answer?.isNoticeAddMember === false) void alert({ ...tooManyToTell[kind], confirmButtonText: "我知道了" });
      return true;
    } catch (error) {
      logger.error("requestCGI err:", error);
      // The caller gets its false while the dialog may still be open.
      void tellFailure(error);
      return false;
    }
  }

  /** Whoever sits in two departments is named once. */
  const distinct = <Entry extends TreeEntry>(entries: readonly Entry[]): readonly Entry[] => [
    ...new Map(entries.map((entry) => [entry.key, entry])).values(),
  ];
  const linkedOf = ({ circleId, groupId, groupPartyId }: TreeEntry): Partial<ChosenMember> => ({
    circleId,
    groupId,
    groupPartyId,
  });

  // Sends nothing if all entries have the level already, which is also true of an empty list. If
  // just one differs, all of them are sent.
  async function changeLevel(entries: readonly ListedEntry[], level: number): Promise<void> {
    if (entries.every(({ auth }) => auth === level)) return;
    // For a repeated key the last entry is kept. One person picked in two departments is thus a
    // single entry and takes the single request, whose ids stand in the oper_ fields; two
    // different people go as a batch list.
    const [first, ...others] = distinct(entries);
    if (!first) return;
    const isDone =
      others.length === 0
        ? await requestCGI({
            func: SpaceMgrFunc.kSpaceModifyAuth,
            oper_vid: first.id,
            oper_vid_type: typeOf(first),
            auth_type: level,
            oper_circle_id: first.circleId,
            oper_group_id: first.groupId,
            oper_group_party_id: first.groupPartyId,
          })
        : await requestCGI({
            func: SpaceMgrFunc.kSpaceBatchModifyAuth,
            auth_list: [first, ...others].map((one) => ({ id: one.id, auth: level, type: typeOf(one), ...linkedOf(one) })),
          });
    if (isDone) report(reportNames.editAuth);
  }

  async function removeMember(entries: readonly TreeEntry[]): Promise<void> {
    const auth_list = distinct(entries).map((one) => ({ id: one.id, type: typeOf(one) }));
    if (await requestCGI({ func: SpaceMgrFunc.kSpaceDeleteMember, auth_list })) report(reportNames.removeMember);
  }

  /** Nobody is let in with more than the member has, and guests from linked companies only read. */
  function levelOfNew(entry: TreeEntry): number {
    const own = space.value?.operatorAuth ?? AuthType.kPreviewOnly;
    // The lighter of two levels wins. If own weighed 1 and kDownload 2, the guest would get own;
    // if own weighed 3, the guest would get kDownload.
    if (belongsToLinkedCompany(entry)) return weightOf(own) <= weightOf(AuthType.kDownload) ? own : AuthType.kDownload;
    // A manager gives kEdit, so adding somebody does not make a second manager. Any other level is
    // passed on as it is.
    return own === AuthType.kManage ? AuthType.kEdit : own;
  }

  async function addMember(picked: readonly TreeEntry[]): Promise<void> {
    // Those already in the space are left out, so picking them again sends no new level for them.
    // Without a space the set is empty and nothing is held back.
    const known = new Set(space.value?.authList.map(keyOfEntry));
    const auth_list = distinct(picked)
      .filter(({ key }) => !known.has(key))
      .map((one) => ({ id: one.id, type: typeOf(one), auth: levelOfNew(one), ...linkedOf(one) }));
    if (!(await requestCGI({ func: SpaceMgrFunc.kSpaceAddMember, auth_list }, "add"))) return;
    report(reportNames.addMember);
    void Api.moniter({ sublogid: 3 }, { biz: "nimbra_IDKey" });
  }

  // The type is fixed to colleague, so the entry has to be a person and not a department.
  async function abdicate({ id }: TreeEntry): Promise<void> {
    const change = { func: SpaceMgrFunc.kSpaceManagerAbdicate, oper_vid: id, oper_vid_type: MemberType.colleague };
    if (!(await requestCGI(change))) return;
    report(reportNames.abdicate);
    // The answer to the change still calls the member the manager.
    take(await Api.updateRoomInfoByRoomId(spaceId).catch(() => undefined)); // logged there
  }

  // ---- settings

  /** What is shown as switched already, though the server has not answered. */
  const underWay = shallowRef<ReadonlyArray<Partial<SecureSetting>>>([]);
  // Later sources win: waiting changes cover the stored values, and the newest covers the older
  // ones. If a setting is stored as true and false is waiting, false is shown.
  const setting = computed((): Partial<SecureSetting> => Object.assign({}, space.value?.secureSetting, ...underWay.value));
  // The end of the queue. It has to be replaced with each change, or the next one would not wait
  // for it.
  let lastChange = Promise.resolve();

  // Fetches the settings, lays the change over them and sends the whole set. It ends early,
  // without a report, if fetching fails, the space or its settings are absent, or the change is
  // refused.
  async function saveSetting(change: Partial<SecureSetting>): Promise<void> {
    try {
      take(await Api.getRoomAuthInfoByRoomId(spaceId)); // a colleague's window may have changed the others meanwhile
    } catch (error) {
      void tellFailure(error);
      return;
    }
    // Read after take, so this is the record just fetched and not the one from before the request.
    const { secureSetting } = space.value ?? {};
    if (!secureSetting) return;
    if (!(await requestCGI({ func: SpaceMgrFunc.kModifySecureSetting, setting: { ...secureSetting, ...change } }))) return;
    for (const [name, value] of Object.entries(change)) {
      // The name to report is found by the setting and then by its value as text, such as "true".
      // A value that has no name there is reported under the name of the setting.
      const names = SpacePermissionReportNames[name as keyof SecureSetting & keyof typeof SpacePermissionReportNames];
      report((names as Readonly<Record<string, string>>)[String(value)] ?? name);
    }
  }

  /** One after the other: each sends all settings. */
  function changeSetting(change: Partial<SecureSetting>): void {
    // A new array, because a shallowRef notices a replacement but not a push.
    underWay.value = [...underWay.value, change];
    // The change leaves the list by identity, so an equal one queued later stays. This happens
    // after a refusal too, and the switch then falls back to the stored value.
    lastChange = lastChange
      .then(() => saveSetting(change))
      .then(() => void (underWay.value = underWay.value.filter((one) => one !== change)));
  }

  return {
    space,
    isManager,
    state,
    load,
    report,
    changeLevel,
    removeMember,
    addMember,
    abdicate,
    setting,
    changeSetting,
  };
}
export type SpaceMembers = ReturnType<typeof useSpaceMembers>;
