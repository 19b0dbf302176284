import type { ServiceOf } from "@/common/contract/calls";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { DirectoryEdits } from "@/node/service/party/DirectoryEdits";
import { DirectoryLists } from "@/node/service/party/DirectoryLists";
import { DirectorySearches } from "@/node/service/party/DirectorySearches";
import { DirectorySync, type DirectorySyncNeeds } from "@/node/service/party/DirectorySync";
import { Friends } from "@/node/service/party/Friends";
import { StoredDirectory } from "@/node/service/party/StoredDirectory";

type Needs = Omit<DirectorySyncNeeds, "getDirectory"> & {
  readonly account: Pick<LoginAccount, "session">;
  readonly directoryStores: MapperConnectionHelper;
};

/** The company's directory: kept in step with the server's, read by pages, and edited by those who manage it. */
export function createPartyManager({ account, directoryStores, ...needs }: Needs): ServiceOf<"PartyManager"> {
  // One object each for the life of the process: what writes to a directory takes turns, whoever comes back.
  const directories = new Map<string, StoredDirectory>();
  const getDirectory = (): StoredDirectory => {
    const { vlUin, corpId, vid } = account.session;
    const name = [vlUin, corpId, vid].join();
    const known = directories.get(name) ?? new StoredDirectory(directoryStores, vlUin, corpId, vid);
    directories.set(name, known);
    return known;
  };
  const sync = new DirectorySync({ ...needs, getDirectory });
  const downloadedAnew = new Set<string>();
  directoryStores.whenReplaced((uin) => {
    // Once: a disk that damages every file must not have the server asked without end.
    if (uin !== account.session.vlUin || downloadedAnew.has(uin)) return;
    downloadedAnew.add(uin);
    sync.syncAddressBook();
  });
  const lists = new DirectoryLists(getDirectory);
  const searches = new DirectorySearches(getDirectory, needs.rest, lists);
  const edits = new DirectoryEdits(getDirectory, needs.rest);
  const friends = new Friends(getDirectory, needs.rest);
  return {
    syncAddressBook: () => sync.syncAddressBook(),
    forceInitDownloadAddressBookV3: () => sync.forceInitDownloadAddressBookV3(),
    getCliVersion: () => sync.getCliVersion(),
    updateUserInfo: (nodes) => sync.updateUserInfo(nodes),

    getDepartments: (parentId) => lists.getDepartments(parentId),
    getUsers: (partyIds) => lists.getUsers(partyIds),
    getUsersCount: (partyIds) => lists.getUsersCount(partyIds),
    getUsersCountAndUserInfoList: (partyIds, options) => lists.getUsersCountAndUserInfoList(partyIds, options),
    getUserDetail: (vid, partyId) => lists.getUserDetail(vid, partyId),
    getCurrentLoginUserDetail: () => lists.getCurrentLoginUserDetail(),
    getUserProfile: (vid) => lists.getUserProfile(vid),
    getPartyIdParentIdList: () => lists.getPartyIdParentIdList(),
    getPartyListByUin: (vid) => lists.getPartyListByUin(vid),
    getPartyIdListByUin: (vid) => lists.getPartyIdListByUin(vid),
    getPartyDaulIdListByUin: (vid) => lists.getPartyDaulIdListByUin(vid),
    getPartyIdMapByUinList: (vids) => lists.getPartyIdMapByUinList(vids),
    getMemberInfoList: (query) => lists.getMemberInfoList(query),
    getContactsInfo: (query) => lists.getContactsInfo(query),

    getUsersMap: (parties) => searches.getUsersMap(parties),
    searchUsersMap: (key, parties) => searches.searchUsersMap(key, parties),
    searchUsers: (key, isPartner) => searches.searchUsers(key, isPartner),
    searchUserDepartment: (key, isPartner) => searches.searchUserDepartment(key, isPartner),
    searchDepartment: (key) => searches.searchDepartment(key),
    searchUserDepartmentByPartyId: (partyId, key, map) => searches.searchUserDepartmentByPartyId(partyId, key, map),
    getRecentContacts: () => searches.getRecentContacts(),
    getProfileDetailInfoFromCGI: (query) => searches.getProfileDetailInfoFromCGI(query),

    checkManagerAuth: (who) => edits.checkManagerAuth(who),
    insertGroup: (group) => edits.insertGroup(group),
    updateGroup: (group) => edits.updateGroup(group),
    deleteGroup: (groups) => edits.deleteGroup(groups),
    insertUser: (form) => edits.insertUser(form),
    updateUser: (form) => edits.updateUser(form),
    deleteUser: (members) => edits.deleteUser(members),
    updateUserInfoAsAdminMember: (member) => edits.updateUserInfoAsAdminMember(member),

    getTkFriend: () => friends.getTkFriend(),
    searchTkFriend: (key) => friends.searchTkFriend(key),
    inviteTkFriend: (friendIds) => friends.inviteTkFriend(friendIds),
    inviteScanCode: () => friends.inviteScanCode(),
  };
}
