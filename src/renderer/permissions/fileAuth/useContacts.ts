/*
 * Keeps names and pictures for the ids in the member lists and looks up those that are new. A
 * watcher on `listIds` asks for an id once, `remember` puts the answer into the reactive map, and
 * `onFound` then hears when the question was asked. Callers can also use `remember` for contacts
 * they have in hand, or `getContactsInfo` to look ids up regardless of what was asked before.
 */
import { shallowReactive, watch } from "vue";
import { memberListNames, type Contact, type MemberListName } from "@/renderer/permissions/fileAuth/FileAuthSetting";
import { pictureAddress } from "@/renderer/platform/pictureAddress";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";
import { useStore } from "@/renderer/platform/useStore";

/** The lists of Halyx's requests and answers. */
export const contactLists = {
  vidList: "contacts",
  partyList: "departments",
  roomList: "conversations",
  applyTkList: "applyTkList",
  applyInnerVidList: "applyInnerVidList",
  applyExternalVidList: "applyExternalVidList",
} as const satisfies Readonly<Record<MemberListName, string>>;

type Ids = Readonly<Record<MemberListName, readonly string[]>>;
export type FoundContacts = Readonly<Partial<Record<string, ReadonlyArray<Partial<Contact> & { readonly id: string | number }>>>>;

/**
 * The list belongs to the key because ids repeat between lists: `vidList 5` is a person and
 * `partyList 5` a department.
 */
const keyOf = (type: MemberListName, id: string): string => `${type} ${id}`;
const logger = new Logger("useContacts");

/** Names and pictures of people with rights. They come when they come: nothing waits for them. */
export function useContacts(docId: string, listIds: () => Ids, onFound: (askedAt: number) => void) {
  const { Api, invoke } = usePlatform();
  const adapter = usePreloadAdapter();
  const store = useStore();
  // Shallow, so a contact has to be replaced as a whole for readers to notice; changing one in
  // place would go unseen.
  const known = shallowReactive(new Map<string, Contact>());
  const asked = new Set<string>();

  async function remember(found: FoundContacts): Promise<void> {
    // If the address cannot be had, names are stored all the same.
    const driveServer = (await invoke("RestManager.getAdminServerConfigBashUrl").catch(() => "")) ?? ""; // logged there
    for (const type of memberListNames) {
      for (const contact of found[contactLists[type]] ?? []) {
        const { name = "", imageUrl = "", imageData = "", corpName = "", isPersonalCorp } = contact;
        const id = String(contact.id);
        const picture = pictureAddress(imageUrl, driveServer);
        known.set(keyOf(type, id), { id, name, imageUrl: picture, imageData, corpName, isPersonalCorp: isPersonalCorp === true });
      }
    }
  }

  async function getContactsInfo(ids: Partial<Ids>): Promise<void> {
    if (!store.state.config.isSupportContactByHalyx) return remember(await askDirectory(ids));
    const lists = memberListNames.map((type) => [contactLists[type], ids[type] ?? []]);
    await remember(await adapter.appIpcRequest<FoundContacts>("halyx/getContactsInfo", { docId, ...Object.fromEntries(lists) }));
  }

  /** Without Halyx the company's own directory knows colleagues and departments. */
  async function askDirectory({ vidList = [], applyInnerVidList = [], partyList = [] }: Partial<Ids>): Promise<FoundContacts> {
    const [members, departments] = await Promise.all([
      Api.getMemberInfoList({ type: 1, list: [...vidList, ...applyInnerVidList] }),
      Api.getMemberInfoList({ type: 2, list: partyList }),
    ]);
    // The answer does not tell which of the two lists an id came from, so these people are
    // returned for both and remembered under both keys.
    const contacts = members.map(({ userId = "", name, iconurl: imageUrl }) => ({ id: userId, name, imageUrl }));
    return {
      contacts,
      applyInnerVidList: contacts,
      departments: departments.map(({ departmentId = "", name }) => ({ id: departmentId, name })),
    };
  }

  watch(
    listIds,
    (ids) => {
      const unknown = memberListNames.map((type) => [type, ids[type].filter((id) => id && !asked.has(keyOf(type, id)))] as const);
      if (unknown.every(([, list]) => list.length === 0)) return;
      // Marked before the request leaves, so that a change of the lists during the wait does not
      // ask for the same ids again. A failed lookup leaves the marks in place.
      for (const [type, list] of unknown) for (const id of list) asked.add(keyOf(type, id));
      const askedAt = performance.now();
      // Runs after the map has been filled, and not at all when the lookup fails.
      const asking = getContactsInfo(Object.fromEntries(unknown)).then(() => onFound(askedAt));
      asking.catch((error: unknown) => logger.error("getContactsInfo err:", error));
    },
    { immediate: true },
  );

  return {
    // Gives undefined until the contact has been remembered.
    contactOf: (type: MemberListName, id: string) => known.get(keyOf(type, id)),
    remember,
    getContactsInfo,
  };
}
