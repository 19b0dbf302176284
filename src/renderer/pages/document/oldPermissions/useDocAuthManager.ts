import { computed, onScopeDispose, shallowRef } from "vue";
import type { DocGrant, DocInfo, DocSetting } from "@/common/contract/documentServices";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useContactPicker } from "@/renderer/members/useContactPicker";
import { asPicked } from "@/renderer/permissions/fileAuth/useAddMembers";
import { useContacts, type FoundContacts } from "@/renderer/permissions/fileAuth/useContacts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";
import { useStore } from "@/renderer/platform/useStore";

/** Who is let in. */
export const DocAuth = { allView: 1, allEdit: 2, named: 3, onlyMe: 4 } as const;
/** What somebody with a right of their own may do. */
export const MemberAuth = { view: 2, edit: 1 } as const;

type ListName = "vid_list" | "party_list" | "room_list";
type Limits = Omit<DocInfo, "setting" | "share_url" | "share_code">;

const first: DocSetting = {
  doc_auth: 0,
  vid_list: [],
  party_list: [],
  room_list: [],
  tag_list: [],
  external_corp: { name: "", id: 0, auth: MemberAuth.view },
  allow_diff_corp_access: false,
  show_water_mark: false,
};
const nobody = { vid_list: [], party_list: [], room_list: [], tag_list: [] } satisfies Partial<DocSetting>;
const onlyMe = { ...nobody, doc_auth: DocAuth.onlyMe, allow_diff_corp_access: false, show_water_mark: false };

/** Where Halyx's picker puts what was chosen, and where it is kept here. */
const pickedLists = {
  vid_list: "selectedContacts",
  party_list: "selectedDepartments",
  room_list: "selectedConversations",
} as const;
const contactLists = { vid_list: "contacts", party_list: "departments", room_list: "conversations" } as const;
const listNames = Object.keys(pickedLists) as readonly ListName[];

const logger = new Logger("renderer/document/useDocAuthManager");

/**
 * Who may open a document of the first generation. Each save carries the entries as the server has them, with the member's
 * change alone; Halyx only gives names to them.
 */
export function useDocAuthManager(docId: string, tellPage: (docAuth: number) => void) {
  const { Api, invoke } = usePlatform();
  const adapter = usePreloadAdapter();
  const store = useStore();
  const messages = useMessages();
  const pickContacts = useContactPicker();
  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  const isSaving = shallowRef(false);
  const setting = shallowRef(first);
  let saved = first;
  let limits: Limits = {};
  let isOpen = true;
  onScopeDispose(() => (isOpen = false));

  const idsOf = (name: ListName): string[] => setting.value[name].map(({ id }) => String(id));
  const contacts = useContacts(
    docId,
    () => ({
      vidList: idsOf("vid_list"),
      partyList: idsOf("party_list"),
      roomList: idsOf("room_list"),
      applyTkList: [],
      applyInnerVidList: [],
      applyExternalVidList: [],
    }),
    () => {},
  );

  async function initData(): Promise<void> {
    state.value = "loading";
    try {
      const answer = await invoke("DocManager.docInfo", { func: 1, docId });
      if (!answer) throw new Error("no answer");
      const { setting: stored = {}, ...others } = answer;
      limits = others;
      const known = Object.entries(stored).filter(([, value]) => value !== null && value !== undefined);
      saved = setting.value = { ...first, ...(Object.fromEntries(known) as Partial<DocSetting>) };
      state.value = "ready";
    } catch (error) {
      logger.error("initData err:", error);
      state.value = "failed";
    }
  }
  void initData();

  /** After a failure everything is as the server has it. */
  async function saveAuthSetting(next: DocSetting): Promise<boolean> {
    isSaving.value = true;
    show(next);
    const text = JSON.stringify({
      ...next,
      manageAllowDiffCorpAccess: limits.manager_allow_diff_corp_access ?? true,
      manageAllowDiffCorpAccessDay: limits.manager_allow_diff_corp_access_day ?? 3,
      manageShowWaterMark: limits.manager_show_water_mark ?? true,
      managerAllowDiffCorpDefaultAuth: limits.manager_allow_diff_corp_default_auth ?? 0,
    });
    const answer = await invoke("DocManager.docMgr", { func: 1, docId, setting: text }).catch((error: unknown) => {
      logger.error("saveAuthSetting err:", error);
      return undefined;
    });
    isSaving.value = false;
    if (answer) saved = next;
    else {
      show(saved);
      messages.toast({ type: "error", message: "修改失败" });
    }
    return answer !== undefined;
  }

  function show(next: DocSetting): void {
    const hasChanged = next.doc_auth !== setting.value.doc_auth;
    setting.value = next;
    if (hasChanged) tellPage(next.doc_auth);
  }

  const report = (kind: "docAuth" | "externalCorp", value: number): void =>
    void Api.oss({ itemname: `lettrio_auth_hx_${kind}/${value}`, DocID: docId }, { biz: "lettrio" });

  const isNobodyNamed = computed(
    () => setting.value.doc_auth === DocAuth.named && listNames.every((name) => setting.value[name].length === 0),
  );

  async function askWhom(): Promise<FoundContacts> {
    if (!store.state.config.isSupportContactByHalyx) {
      const knownIds = [...idsOf("vid_list"), ...idsOf("party_list")];
      const picked = asPicked(await pickContacts({ title: "添加成员", knownIds }));
      // There the known ones stay as they are, and are not among the answer.
      const withKnown = listNames.map((name) => [
        pickedLists[name],
        [...setting.value[name], ...(picked[pickedLists[name]] ?? [])],
      ]);
      return Object.values(picked).every((list) => list?.length === 0) ? {} : (Object.fromEntries(withKnown) as FoundContacts);
    }
    return adapter.appIpcRequest<FoundContacts>("halyx/selectContacts", {
      docId,
      ...adapter.getPointXY(),
      type: "auth",
      ...Object.fromEntries(listNames.map((name) => [pickedLists[name], idsOf(name)])),
      showRecentConvs: false,
      showExternalUsers: false,
    });
  }

  /** Who was there before keeps their right. */
  async function addMember(picked: FoundContacts): Promise<void> {
    const isClosed = listNames.every((name) => (picked[pickedLists[name]] ?? []).length === 0);
    if (isClosed || !isOpen) return;
    await contacts.remember(Object.fromEntries(listNames.map((name) => [contactLists[name], picked[pickedLists[name]]])));
    const lists = listNames.map((name) => {
      const known = new Map(setting.value[name].map((grant) => [String(grant.id), grant]));
      const ids = picked[pickedLists[name]]?.map(({ id }) => String(id)) ?? known.keys();
      return [name, [...new Set(ids)].map((id): DocGrant => known.get(id) ?? { id, auth: MemberAuth.view })];
    });
    await saveAuthSetting({ ...setting.value, ...(Object.fromEntries(lists) as Pick<DocSetting, ListName>) });
  }

  return {
    state,
    setting,
    isEditable: computed(() => state.value === "ready" && !isSaving.value),
    isNobodyNamed,
    contactOf: contacts.contactOf,
    initData,

    async clickAuthMenuItem(docAuth: number): Promise<void> {
      if (docAuth === setting.value.doc_auth) return;
      report("docAuth", docAuth);
      const chosen = { ...setting.value, doc_auth: docAuth };
      if (docAuth === DocAuth.onlyMe) await saveAuthSetting({ ...chosen, ...onlyMe });
      else if (docAuth !== DocAuth.named) await saveAuthSetting({ ...chosen, ...nobody });
      else if (listNames.some((name) => chosen[name].length > 0)) await saveAuthSetting(chosen);
      else show(chosen); // it begins to hold with the first one who is named
    },
    async changeMemberItemAuth(kind: ListName | "external_corp", id: string, auth: number): Promise<void> {
      const { value: before } = setting;
      if (kind === "external_corp") {
        report("externalCorp", auth);
        await saveAuthSetting({ ...before, external_corp: { ...before.external_corp, auth } });
        return;
      }
      const list = before[kind].map((grant) => (String(grant.id) === id ? { ...grant, auth } : grant));
      await saveAuthSetting({ ...before, [kind]: list });
    },
    async showSpaceOperation(): Promise<void> {
      const picked = await askWhom().catch((error: unknown) => {
        logger.error("selectContacts err:", error);
        messages.toast({ type: "error", message: "操作失败，请稍候重试" });
        return {} as FoundContacts;
      });
      await addMember(picked);
    },
    /** Answers whether it is so now. */
    setOnlyMe: () => saveAuthSetting({ ...setting.value, ...onlyMe }),
  };
}
