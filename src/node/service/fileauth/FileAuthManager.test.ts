/*
 * Runs the rights and share services against a test server, whose state the tests change through
 * `control`. One member is opened for all tests, while each test gets its own space and file,
 * shared with a colleague who may edit. The tests follow rights from the server into the stored
 * rows, saves that build on each other, the fallback to stored rights, and share links.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { fileItem } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

let member: TestMember;
let spaceId: string;
let fileId: string;

beforeAll(async () => {
  member = await openTestMember();
});
afterAll(() => member.close());
// A new space and file each time: saved rights and their mtime would otherwise carry over from one
// test to the next.
beforeEach(async () => {
  const { control, colleague, vid } = member;
  spaceId = await control.addSpace(vid, "共享");
  fileId = await control.addFile(vid, spaceId, "a.txt");
  // The second test needs this: the colleague is in the space before the file's own rights name
  // them.
  await control.shareSpace(vid, spaceId, colleague, AuthType.kEdit);
});

test("rights come from the server and stay with the row for the next page; unknown files are left out", async () => {
  const { FileAuthManager: auth, tables } = member;
  await tables.files.save(fileItem("a.txt", { file_id: fileId, space_id: spaceId }), "test");
  // The row is there but has no rights yet, and a local question doesn't go to the server, so the
  // list is empty.
  expect(await auth.getFileRoleInfo([fileId], { isLocal: true })).toEqual([]);
  const roles = await auth.getFileRoleInfo([fileId, "nothing"]);
  expect(roles.map(({ file_id }) => file_id)).toEqual([fileId]);
  expect(roles[0]?.role_info_simple_json.allow_operations).toContain(OperationCodes.kOperation_ObjApprove);
  // The question to the server has written the rights into the row, so the same local question now
  // finds them.
  expect(await auth.getFileRoleInfo([fileId], { isLocal: true })).toEqual(roles);
  expect(await auth.getFileAuth({ id: fileId, isNormalFile: true })).toMatchObject({
    auth: AuthType.kManage,
    can_get_share_url: true,
  });
});

test("who saves rights from an older picture is refused; who is in the space already is left out", async () => {
  const { FileAuthManager: auth, colleague } = member;
  const of = { id: fileId, isNormalFile: true };
  const { share_auth, space_info } = await auth.getFileAuthSetting(of);
  expect(space_info).toMatchObject({ space_id: spaceId, auth_list: { info: expect.any(Array) } });
  const extra_auth_list = { vid_list: [{ id: colleague, auth: AuthType.kDownload }] };
  // `lastMtime` tells the server which state the change was made from; 0 stands in when there are
  // no rights with an mtime.
  const change = { ...of, setting: JSON.stringify({ ...share_auth, extra_auth_list }), lastMtime: share_auth?.mtime ?? 0 };
  const { body } = await auth.setFileAuth(change);
  expect(body.conflict_auth_list.items).toMatchObject([{ type: 1, id: colleague }]);
  expect(body.share_auth?.mtime).toBeGreaterThan(change.lastMtime);
  // The same change again still names the old mtime, but the first save has made a newer one.
  await expect(auth.setFileAuth(change)).rejects.toMatchObject({ ret: DriveResult.memberListChanged });

  // A page that ends sends the next change before it hears of the last one.
  const next = { ...change, lastMtime: body.share_auth?.mtime ?? 0 };
  // Both name the same mtime. The second gets through because `follows` makes it wait for the
  // first and go on from the mtime of that save; without it, it would be refused like the repeated
  // change above.
  const both = await Promise.all([auth.setFileAuth(next), auth.setFileAuth({ ...next, follows: true })]);
  const [one = 0, other = 0] = both.map((saved) => saved.body.share_auth?.mtime);
  expect(other).toBeGreaterThan(one);
});

test("a folder takes uploads where the member may write, also while the server is away", async () => {
  const { FileAuthManager: auth, control, colleague, vid, tables } = member;
  const theirs = await control.addSpace(colleague, "别人的");
  const folderId = await control.addFile(colleague, theirs, "夹", { kind: 1 });
  await tables.files.save(fileItem("夹/", { file_id: folderId, space_id: theirs }), "test");
  // This answer also stores the rights, which the next question falls back on when the server
  // fails.
  expect(await auth.isUploadableFolder(folderId)).toBe(true);
  await control.misbehave({ peer: "drive", times: 1, misdeed: { kind: "status", status: 503 } });
  expect(await auth.isUploadableFolder(folderId)).toBe(true);
  await control.shareSpace(colleague, theirs, vid, AuthType.kPreviewOnly);
  // The server answers again, and its new word goes before the stored one that still allowed
  // uploads.
  expect(await auth.isUploadableFolder(folderId)).toBe(false);
  await control.removeFile(colleague, folderId);
  // The row still has rights, but they don't count here: the server was reached and named no role,
  // which means the folder is gone.
  await expect(auth.isUploadableFolder(folderId)).rejects.toMatchObject({ ret: DriveResult.noSuchFile });
});

test("links lead to what was shared, and a deleted document says so", async () => {
  const { ShareManager: share, control, vid } = member;
  const other = await control.addFile(vid, spaceId, "b.txt");
  const link = await share.getShareUrlByFileId(fileId, "normalFile");
  expect(link.share_url).toContain(link.share_code);
  // Links come in the order of the ids asked for, here the newer file first.
  expect((await share.getShareUrlsByFileIds([other, fileId])).share_urls.map(({ file_id }) => file_id)).toEqual([other, fileId]);
  expect(await share.changeAuth(fileId, AuthType.kPreviewOnly)).toMatchObject({ internal_auth: AuthType.kPreviewOnly });
  expect((await share.getDownloadRecordList(fileId)).down_list.items).toEqual([]);

  const documentId = await control.addFile(vid, spaceId, "文档", { kind: 20 });
  const [code = ""] = (await share.getShareUrlsByFileIds([documentId])).share_urls.map(({ share_code }) => share_code);
  const { doc_id } = await share.getDocInfoByShareCode(code);
  await share.add2Drive(code, doc_id, spaceId, spaceId);
  // Two, since the document itself and the entry added by its link both begin with the same name.
  expect((await control.filesOf(vid, spaceId)).filter(({ name }) => name.startsWith("文档"))).toHaveLength(2);
  await control.removeFile(vid, documentId);
  // The code is still understood after the deletion, and the error is another one than for a
  // missing file.
  await expect(share.getDocInfoByShareCode(code)).rejects.toMatchObject({ ret: DriveResult.documentDeleted });
});
