import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { stringify } from "lossless-json";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { Vldiskfilecomm_EntryType as EntryType, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { Vorlix_FileAuthFunc as AuthFunc, Vorlix_ShareFunc as ShareFunc } from "@/common/wire/fileServices";
import { DriveResult } from "@/common/wire/results";
import { outOfSession } from "@/common/wire/session";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { DriveClient, LinkClient } from "../clients.fixture";
import type { Control } from "../control";
import { startStandins, type Standins } from "../index";

type Content = { readonly sdk_rsp: { readonly msg_atext: ReadonlyArray<{ readonly bytes_text: string }> } };

let folder: string;
let standins: Standins;
let control: Control;
let owner: Member;
let guest: Member;

/** With the client's own session, and with that of documents. */
class Member {
  private constructor(
    readonly vid: string,
    readonly drive: DriveClient,
    readonly documents: DriveClient,
  ) {}

  /**
   * Signs in to the drive over a link, then trades that session for the cookies of the document
   * service through `doc/login`.
   */
  static async signIn(profile: string): Promise<Member> {
    const seat = profile === "one" ? standins : await standins.join(join(folder, profile));
    const link = await LinkClient.open(seat.file);
    const drive = await DriveClient.signIn(link);
    link.close();
    // A second client on the same server has its own cookies, so a test can spoil the document
    // session and leave the drive session intact.
    const documents = new DriveClient(drive.server);
    const { scrivo_sid, scrivo_vid } = await drive.ask<Record<string, unknown>>("doc/login", { kind: "scrivo" });
    documents.cookies = { scrivo_sid: String(scrivo_sid), scrivo_vid: String(scrivo_vid) };
    return new Member(drive.cookies["nimbra_uin"] ?? "", drive, documents);
  }

  /**
   * New documents go to the "c" list, and "o" receives those the member has opened. For vid 7 the
   * ids are "d.7.c" and "d.7.o".
   */
  listId = (kind: "c" | "o"): string => `d.${this.vid}.${kind}`;

  async titles(kind: "c" | "o"): Promise<string[]> {
    const files = await control.filesOf(this.vid, this.listId(kind));
    return files.map(({ name }) => name);
  }

  create = (name: string, spaceId = this.listId("c")): Promise<string> =>
    control.addFile(this.vid, spaceId, name, { kind: EntryType.kEntryWordV2 });

  /**
   * Throws the service's code when it is not 0. The request has no `isPreload`, so a successful
   * read also puts the document on the member's "o" list.
   */
  async read(docId: string): Promise<string> {
    const { text, ret } = await this.documents.post(`doc/scrivo/getcontent?docid=${docId}&r=`, "");
    if (ret !== 0) throw new Error(String(ret));
    return (JSON.parse(text) as { readonly body: Content }).body.sdk_rsp.msg_atext[0]?.bytes_text ?? "";
  }

  /**
   * Returns the code instead of throwing, so a refusal can be compared directly. Revision 1 and
   * position 0 are fixed: two saves with different ids thus act like two members typing at the
   * same spot of the same text.
   */
  async save(docId: string, id: string, inserted: string): Promise<number | undefined> {
    const change = { revision: 1, id, splice: { at: 0, removed: 0, inserted } };
    return (await this.documents.post(`doc/scrivo/save?docid=${docId}&r=`, JSON.stringify(change))).ret;
  }
}

/**
 * Takes what follows the last dot: "x_w.42" becomes "w2_42". This form fits documents of kind
 * `kEntryWordV2`, which `create` makes.
 */
const docIdOf = (fileId: string): string => `w2_${fileId.slice(fileId.lastIndexOf(".") + 1)}`;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "standins-documents-"));
  standins = await startStandins({ profile: join(folder, "one") });
  control = standins.control;
  // The array awaits its items in turn, so "two" signs in only after "one" has finished.
  [owner, guest] = [await Member.signIn("one"), await Member.signIn("two")];
});
afterAll(async () => {
  await standins.close();
  rmSync(folder, { recursive: true });
});

test("what two members write at once stays, also when an answer was lost, and who only has the link reads", async () => {
  const fileId = await owner.create("计划");
  const docId = docIdOf(fileId);
  expect(await owner.save(docId, "1", "一")).toBe(0);
  // The same id again, as after a lost answer: it must succeed, yet the text below holds the
  // character once.
  expect(await owner.save(docId, "1", "一")).toBe(0);
  expect(await guest.read(docId)).toBe("一");
  expect(await guest.save(docId, "2", "二")).toBe(DriveResult.notAllowed);
  await control.shareFile(owner.vid, fileId, guest.vid, AuthType.kEdit);
  expect(await guest.save(docId, "2", "二")).toBe(0);
  // Both changes were made at position 0 of revision 1, so either order is right; what counts is
  // that neither is lost.
  expect(["一二", "二一"]).toContain(await owner.read(docId));

  owner.documents.cookies = { ...owner.documents.cookies, scrivo_sid: "other" };
  await expect(owner.read(docId)).rejects.toThrow(String(outOfSession));
  // Later tests share `owner`, whose document session has just been spoilt, so a fresh sign-in
  // replaces it.
  owner = await Member.signIn("one");
});

test("a document by its link: its right, a place in the drive, and the end when its owner deletes it", async () => {
  const fileId = await owner.create("公告");
  const docId = docIdOf(fileId);
  // A function, because the same question is asked again after the deletion and must then be
  // refused.
  const auth = (): Promise<object> => guest.drive.ask("disk/fileauth", { func: AuthFunc.kGetFileAuth, doc_id: docId });
  expect(await auth()).toMatchObject({ auth: AuthType.kDownload, can_modify_share_auth: false });
  await guest.read(docId);
  expect(await guest.titles("o")).toContain("公告");

  const { share_urls } = await guest.drive.ask<{ share_urls: ReadonlyArray<{ share_code: string }> }>("disk/share", {
    func: ShareFunc.kGetShareUrls,
    doc_ids: [docId],
  });
  const own = (await control.spacesOf(guest.vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  // The id of the space also serves as the folder, which means its top level.
  const place = { share_code: share_urls[0]?.share_code, doc_id: docId, space_id: own, father_id: own };
  const { file } = await guest.drive.ask<{ file: { file_id: string; file_type: number } }>("disk/share", {
    func: ShareFunc.kAddToDrive,
    ...place,
  });
  expect(file).toMatchObject({ file_id: expect.stringContaining("_lw."), file_type: EntryType.kEntryLinkWordV2 });
  // Two steps, the space and the file, since the link was put at the top of the space.
  expect(await guest.drive.ask("disk/newfilemgr", { func: Func.kGetDocPathList, doc_id: docId })).toMatchObject({
    doc_path_list: { items: [{ pair_items: [{ id: own }, { id: file.file_id }] }] },
  });

  // The entry in the guest's list has its own id, so it can be removed without touching the
  // owner's file.
  const listed = (await control.filesOf(guest.vid, guest.listId("o"))).find(({ name }) => name === "公告")?.id ?? "";
  await control.removeFile(guest.vid, listed); // no more than off the list
  expect(await guest.read(docId)).toBe("");
  // Deleting the owner's file ends it for everyone: the link and the read are refused, and the
  // place in the guest's drive is gone.
  await control.removeFile(owner.vid, fileId);
  await expect(auth()).rejects.toThrow(String(DriveResult.documentDeleted));
  await expect(guest.read(docId)).rejects.toThrow(String(DriveResult.documentDeleted));
  expect((await control.filesOf(guest.vid, own)).map(({ name }) => name)).not.toContain("公告");
});

test("a document that is moved out of a list has a place, and still stands in the list", async () => {
  const fileId = await owner.create("移出");
  const spaceId = await control.addSpace(owner.vid, "新地方");
  // Moving gives the file a new id that begins with its new space, while the "c" list goes on
  // showing the title.
  const moved = await control.moveFile(owner.vid, fileId, spaceId);
  expect(moved).toContain(`${spaceId}_w.`);
  expect(await owner.titles("c")).toContain("移出");
});

test("documents of the first generation let in whom their owner names", async () => {
  const fileId = await control.addFile(owner.vid, owner.listId("c"), "旧文档", { kind: EntryType.kEntryWordV1 });
  // Here the number comes first: "x.42" gives "42_hx".
  const docId = `${fileId.slice(fileId.lastIndexOf(".") + 1)}_hx`;
  const { setting } = await owner.drive.ask<{ setting: object }>("doc/info", { func: 1, doc_id: docId, share_code: "" });
  // The setting travels as JSON inside the request, and whole: the fields that `change` doesn't
  // name are sent back as `doc/info` gave them.
  const save = (by: Member, change: object): Promise<object> =>
    by.drive.ask("doc/mgr", { func: 1, doc_id: docId, setting: stringify({ ...setting, ...change }) });
  await expect(save(guest, { doc_auth: 2 })).rejects.toThrow(String(DriveResult.notAllowed));
  await save(owner, { doc_auth: 4 });
  await expect(guest.read(docId)).rejects.toThrow(String(DriveResult.notAllowed));
  // The guest was just refused even reading; being named in `vid_list` is what lets the save below
  // succeed.
  await save(owner, { doc_auth: 3, vid_list: [{ id: guest.vid, auth: 1 }] });
  expect(await guest.save(docId, "1", "改")).toBe(0);
});

test("an imported file becomes a document with its text; one that is broken says so, one that is cancelled is none", async () => {
  const place = { space_id: owner.listId("c"), father_id: owner.listId("c") };
  const send = (filename: string, text: string) =>
    owner.drive.ask<{ docid: string; taskid: string }>("disk/importdoc", {
      func: 1,
      data: Buffer.from(text).toString("base64"),
      filename,
      ...place,
    });
  // Returning false makes `waitUntil` ask again. The first answer whose status is no longer 1 is
  // returned, and after ten seconds without one the test fails.
  const statusOf = async ({ docid, taskid }: { docid: string; taskid: string }) =>
    vi.waitUntil(async () => {
      const asked = { func: 2, docid, taskid };
      const answer = await owner.drive.ask<{ status: number; errmsg: string }>("disk/importdoc", asked);
      return Number(answer.status) !== 1 && answer;
    }, 10_000);
  // The sends run one after another, and the third import is cancelled before anyone waits for the
  // others.
  const [notes, broken, cancelled] = [await send("笔记.txt", "第一行"), await send("坏.docx", "?"), await send("不要.txt", "x")];
  const task = { docid: cancelled.docid, taskid: cancelled.taskid };
  expect(await owner.drive.ask("disk/cancelimport", { cancel_tasks: [task] })).toMatchObject({ return_codes: [task] });
  expect(await statusOf(notes)).toMatchObject({ errmsg: "" });
  expect(await statusOf(broken)).toMatchObject({ errmsg: "文件已损坏" });
  expect(await owner.read(notes.docid)).toBe("第一行");
  const titles = await owner.titles("c");
  // The title is the file's name without ".txt". Neither the broken import nor the cancelled one
  // leaves an entry.
  expect(titles).toContain("笔记");
  expect(titles).not.toContain("坏");
  expect(titles).not.toContain("不要");
});
