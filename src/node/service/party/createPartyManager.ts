/*
 * Wires up everything that pages can ask of the company's directory for one signed-in member. A
 * single StoredDirectory is shared by the sync, the lists, the searches, the edits and the
 * friends, so they all work on the same stores. The object at the end only passes its arguments on
 * to one of these parts and returns that part's result. Beside the wiring stand two hooks: one for
 * the end of the sign-in, and one that fetches the directory again when its database has been
 * replaced.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { InvokeShell } from "@/node/lib/invoke";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { SignIn } from "@/node/service/login/SignIn";
import { DirectoryEdits } from "@/node/service/party/DirectoryEdits";
import { DirectoryLists } from "@/node/service/party/DirectoryLists";
import { DirectorySearches } from "@/node/service/party/DirectorySearches";
import { DirectorySync } from "@/node/service/party/DirectorySync";
import { Friends } from "@/node/service/party/Friends";
import { StoredDirectory } from "@/node/service/party/StoredDirectory";

/** The company's directory: kept in step with the server's, read by pages, and edited by those who manage it. */
export function createPartyManager(
  signIn: SignIn,
  directoryStores: MapperConnectionHelper,
  invokeShell: InvokeShell,
): ServiceOf<"PartyManager"> {
  const { rest, signal, vlUin, corpId, vid } = signIn;
  const directory = new StoredDirectory(directoryStores, vlUin, corpId, vid);
  // Returns the promise instead of dropping it, so that whoever ends the sign-in can wait until
  // work on the directory has come to rest.
  signIn.onEnd(() => directory.runs.onIdle());
  const sync = new DirectorySync({ rest, invokeShell, directory, signal });
  // Lives as long as this manager and is never set back; only a new manager may download anew
  // again.
  let isDownloadedAnew = false;
  // The stores can report another account's database, which is no reason to sync this one. With
  // vlUin "7", a report for "8" changes nothing, the first for "7" starts a sync, and a second for
  // "7" is ignored.
  directoryStores.whenReplaced((uin) => {
    // Once: a disk that damages every file must not have the server asked without end.
    if (uin !== vlUin || isDownloadedAnew) return;
    // Set before the sync begins, so that a replacement reported while it runs does not start
    // another.
    isDownloadedAnew = true;
    sync.syncAddressBook();
  });
  // Made before the searches, which take it as an argument.
  const lists = new DirectoryLists(directory);
  const searches = new DirectorySearches(directory, rest, lists);
  const edits = new DirectoryEdits(directory, rest);
  const friends = new Friends(directory, rest);
  // Arrow functions, not bare method references: each part must be called on its own instance, or
  // its methods would lose `this`.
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
