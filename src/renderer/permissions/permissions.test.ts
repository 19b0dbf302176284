/*
 * Checks what the two composables for rights answer, on a test page whose service is a fake. Each
 * test hands open a service function and, where it needs them, spaces for the store, then puts its
 * questions to useFileAuth or useSpaceAuth. Some services also note what they are asked, so that
 * the number and order of requests can be checked along with the answers.
 */
import { expect, test } from "vitest";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { AuthType, OperationCodes } from "@/renderer/items/DriveConstants";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { useSpaceAuth } from "@/renderer/permissions/useSpaceAuth";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const { kOperation_SpaceObjRename: rename, kOperation_SpaceObjCopy: copy } = OperationCodes;
const roleOf = (file_id: string, ...allow_operations: number[]) => ({ file_id, role_info_simple_json: { allow_operations } });
const space = (id: string, operatorAuth: number, ...allow_operations: number[]) =>
  ({ id, operatorAuth, roleInfo: { allow_operations, role: { type: 1, auth: operatorAuth } } }) as unknown as SpaceItem;

/**
 * The first space given becomes the one on view; with none, its id is empty. The composables run
 * in the app's context because they are called outside a component here.
 */
async function open(service: FakeService, ...spaceList: readonly SpaceItem[]) {
  const { app, store } = await openTestPage({ render: () => null }, { service });
  store.commit("folder_setSpaceList", { spaceList });
  store.commit("folder_setCurSpaceId", { curSpaceId: spaceList[0]?.id ?? "" });
  return { store, files: app.runWithContext(useFileAuth), spaces: app.runWithContext(useSpaceAuth) };
}

/** The store knows file a, the server a and b; file c is closed to the member. */
const withRoles =
  (asked: unknown[], isOnline = true): FakeService =>
  (method, args) => {
    if (method !== "FileAuthManager.getFileRoleInfo") return undefined;
    const [ids, { isLocal }] = args as [string[], { isLocal: boolean }];
    asked.push([...ids, isLocal ? "stored" : "server"].join(" "));
    if (!isLocal && !isOnline) throw -5004;
    // Nothing is returned for c in either case, so a closed file shows up as an id missing from
    // the answer, not as an error.
    return [roleOf("a", rename, copy), ...(isLocal ? [] : [roleOf("b", rename)])].filter(({ file_id }) => ids.includes(file_id));
  };

test("the server is asked for the rights that the store does not know, and only for those", async () => {
  const asked: unknown[] = [];
  const { files } = await open(withRoles(asked));
  const [a, b, c] = [{ id: "a" }, { id: "b" }, { id: "c" }];
  // The store yields a, so b and c go to the server, which yields b. Both records hold rename, and
  // c, having no record, does not count against it.
  expect(await files.mxAuth_hasFileAuthToActionByFileList(rename, [a, b, c])).toBe(true);
  expect(await files.mxAuth_hasFileAuthToActionByFileList(copy, [a, b])).toBe(false);
  // An empty selection is allowed without a request, since a check on every record holds when
  // there are none.
  expect(await files.mxAuth_hasFileAuthToActionByFileList(copy, [])).toBe(true);
  // Asked about alone, the same missing record means no operations, and so a refusal.
  expect(await files.mxAuth_hasFileAuthToActionByFile(copy, c)).toBe(false);
  // These two belong to the first question. Later ones add more, because a refusal based on the
  // store is put to the server again.
  expect(asked.slice(0, 2)).toEqual(["a b c stored", "b c server"]);
});

test("of a very long selection only the first files are looked at, so that nobody waits", async () => {
  const asked: unknown[] = [];
  const { files } = await open(withRoles(asked));
  await files.mxAuth_hasFileAuthToActionByFileList(rename, Array(10_000).fill({ id: "a" }));
  // With 500 ids of one letter, their separators and the word stored, the entry has 1,006
  // characters; all 10,000 would give 20,006.
  expect(String(asked[0]).length).toBeLessThan(2_000);
});

test("while the server can't be reached, the stored rights hold; what nobody knows allows nothing", async () => {
  const { files } = await open(withRoles([], false));
  // The server is asked first and fails, then the stored record of a is read after all.
  expect(await files.mxAuth_hasFileAuthToAction(copy, { fileId: "a", isLocal: false })).toBe(true);
  expect(await files.mxAuth_hasFileAuthToAction(copy, { fileId: "b" })).toBe(false);
  // With no record at all readRoles throws, and that is what gives false: an empty map would pass
  // the check on every record and allow the copy.
  expect(await files.mxAuth_hasFileAuthToActionByFileList(copy, [{ id: "b" }])).toBe(false);
});

test("a folder has rights of its own, the top of a space has the space's", async () => {
  const { files } = await open(withRoles([]), space("s1", 2, copy), space("s2", 2, rename));
  expect(await files.mxAuth_hasDirectoryAuthToAction(rename, { directoryId: "s2" })).toBe(true);
  // The _d makes this a folder's id, so it is looked up like a file. The service has no record of
  // it, and the space's operations do not stand in.
  expect(await files.mxAuth_hasDirectoryAuthToAction(rename, { directoryId: "s1_d7" })).toBe(false);
  expect(files.mxAuth_curSpaceAuthToAction(copy)).toBe(true);
});

test("a space that is read anew keeps what the page has noted in it", async () => {
  const { files, store } = await open(() => ({ space_id: "s", name: "新" }), { ...space("s", 1), focusParentId: "f" });
  // The id is left out, so the space on view is read, and false sends the question to the server.
  await files.getSpaceInfo(false);
  expect(store.state.folder.spaceList).toMatchObject([{ id: "s", name: "新", focusParentId: "f" }]);
});

test("levels allow what they should", async () => {
  const { spaces } = await open(() => undefined, space("s", 2));
  const { kPreviewOnly, kDownload, kEdit, kManage, kNoAuth, kUnknowAuth } = AuthType;
  const actions = Object.values(spaces.mx_AUTHACTIONS).toSorted();
  const allowed = (level: number) => actions.filter((action) => spaces.mx_hasAuthToActionByAuth(action, level));
  const refused = (level: number) => actions.filter((action) => !spaces.mx_hasAuthToActionByAuth(action, level));
  // Already in alphabetical order, to match the sorted actions; a list with additions has to be
  // sorted again before it is compared.
  const toSee = "dragSend exitSpace fileAuthManage fileHistory fileInfo preview share shield switchSpaceTop".split(" ");
  expect(allowed(kPreviewOnly)).toEqual(toSee);
  expect(allowed(kDownload)).toEqual([...toSee, "open", "download", "star"].toSorted());
  expect(refused(kEdit)).toEqual(["disbandSpace", "setting:auth", "setting:security", "setting:syncDisk"]);
  expect(refused(kManage)).toEqual([]);
  expect([kNoAuth, kUnknowAuth, 255].flatMap(allowed)).toEqual([]);
  expect([spaces.mx_hasAuth("upload"), spaces.mx_hasAuth("disbandSpace")]).toEqual([true, false]);
  expect(await spaces.mx_hasAuthToAction("open", { spaceId: "elsewhere" })).toBe(false);
});

test("a level that is not known yet is asked for once", async () => {
  const asked: string[] = [];
  // push returns the new length, at least 1, so every method is noted and answered with 3.
  const { spaces } = await open((method) => asked.push(method) && 3, space("s", 0));
  expect([await spaces.mx_isManager(), await spaces.mx_hasAuthToAction("disbandSpace")]).toEqual([true, true]);
  expect(asked.filter((method) => method === "RoomManager.getOperatorAuthBySpaceId")).toHaveLength(1);
});

test("a document of the present kind has rights of its own", async () => {
  // The service sends its first argument back as `of`, which lets the last check see that the
  // document was asked for by doc_id, not by id.
  const { spaces } = await open((_method, [of]) => ({ auth: 4, can_get_share_url: true, of }), space("s", 3));
  const document = { id: "s_w1", type: 20, topId: "s", doc_id: "d" };
  const can = (action: "share" | "fileAuthManage" | "edit", file = document) =>
    spaces.mx_hasAuthToActionAccordingToFileAuth(action, file);
  expect([await can("share"), await can("fileAuthManage"), await can("edit")]).toEqual([true, false, false]);
  // With this other type the space's level 3 counts instead of the document's 4, so editing is
  // allowed.
  expect(await can("edit", { ...document, type: 2 })).toBe(true);
  expect(await spaces.mx_getFileAuth(document)).toMatchObject({ of: { isNormalFile: false, id: "d" } });
});
