/*
 * Runs the documents service against a test drive server, with one member signed in for the whole
 * run. The tests share that rig and its store, so each works with names and documents of its own.
 * Faults added at the server make single requests fail, which shows how imports and cancels behave
 * when an answer is lost or refused. The recorded requests show what was really fetched, and the
 * company's texts show what has arrived at the server.
 */
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { SpaceType } from "@/common/wire/spaces";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";

let rig: DriveServerRig;
let member: Member;
let runs: ServiceRuns;
let created: string;
/**
 * The fake shell reads this at each call, so a test can turn the offline switch off and on while
 * the services run.
 */
let isOfflineWanted = true;

beforeAll(async () => {
  rig = await DriveServerRig.start("documents");
  member = rig.world.company.members[0]!;
  runs = new ServiceRuns(rig, new FakeShell(rig, member, { "mainService.getDocOfflineSwitch": () => isOfflineWanted }));
  await runs.start();
  await runs.signIn();
  created = rig.world.company.ownSpace(member, SpaceType.spaceDocCreate).id;
});
// A fault that its test has not used up would otherwise hit the next test's requests.
afterEach(() => rig.world.faults.lift());
afterAll(async () => {
  runs.stop();
  await rig.stop();
});

function write(name: string, text: string): string {
  const path = join(rig.folder, name);
  writeFileSync(path, text);
  return path;
}

const manager = () => runs.services.DocManager;
/** Answers the id of a new document. */
async function create(name: string): Promise<string> {
  const { doc_url: url } = await manager().createDoc("word", name);
  return new URL(url).searchParams.get("docid")!;
}

/**
 * The id doubles as file name and as the caller's name for the import, by which it is checked and
 * cancelled later.
 */
const importFile = (id: string, text = "text") =>
  manager().docImport({ path: write(`${id}.txt`, text), id, spaceId: created, fatherId: created });
/**
 * With func 1 the fault hits the upload, with func 2 the question about its state. It strikes
 * once, so the next request gets through.
 */
const importFault = (func: number, kind: "cut" | "silence") =>
  rig.world.faults.add({ peer: "drive", name: "disk/importdoc", func, times: 1, misdeed: { kind } });

test("an import is known until the server says how it has ended, also when a question is lost", async () => {
  const { docid } = (await importFile("long")) as { docid: string };
  // The lost question gives undefined and leaves the import known, so the next one can still learn
  // status 1. The first answer of status 0 removes the entry, which is why the check after it
  // gives false.
  importFault(2, "cut");
  expect(await manager().checkDocImportStatus({ id: "long" })).toBeUndefined();
  expect(await manager().checkDocImportStatus({ id: "long" })).toMatchObject({ body: { status: 1 } });
  await expect.poll(() => manager().checkDocImportStatus({ id: "long" })).toMatchObject({ body: { status: 0 } });
  expect(await manager().checkDocImportStatus({ id: "long" })).toBe(false);
  expect(rig.world.company.texts.read(docid).text).toBe("text");
});

test("imports are cancelled on their way up and at the server; what it refuses to cancel stays known", async () => {
  importFault(1, "silence");
  const uploading = importFile("uploading");
  // Once the fault is spent, the upload has reached the server and hangs there without a task id.
  // The cancel below therefore has to abort it locally.
  await expect.poll(() => rig.world.faults.areSpent).toBe(true);
  expect(await manager().checkDocImportStatus({ id: "uploading" })).toMatchObject({ body: { status: 1 } });
  expect(await manager().cancelDocImport(["uploading", "unknown"])).toEqual([{ docid: "", taskid: "", status: 0 }]);
  expect(await uploading).toBe(false);

  const accepted = await importFile("accepted");
  // The refusal makes the first cancel answer false and keeps the entry. The second one succeeds
  // and removes it, so the third finds nothing and is false again.
  rig.world.faults.add({ peer: "drive", name: "disk/cancelimport", times: 1, misdeed: { kind: "ret", ret: -1 } });
  expect(await manager().cancelDocImport(["accepted"])).toBe(false);
  expect(await manager().cancelDocImport(["accepted"])).toEqual([{ ...accepted, status: 0 }]);
  expect(await manager().cancelDocImport(["accepted"])).toBe(false);
});

test("only files of the drive folder are read as data", async () => {
  const root = runs.services.loginAccount.getUserInfo().rootDirectory;
  const outside = write("outside.json", "secret");
  // The link lies inside the drive folder but its target doesn't, so a comparison of the paths as
  // given would let it through.
  const [inside, link] = [join(root, "inside.json"), join(root, "link.json")];
  writeFileSync(inside, "[]");
  symlinkSync(outside, link);
  const codes = [inside, outside, link, join(root, "..", "outside.json")].map((path) => manager().getSourceData(path));
  expect((await Promise.all(codes)).map(({ code, body }) => [code, body])).toEqual([
    [0, "[]"],
    [1, ""],
    [1, ""],
    [1, ""],
  ]);
});

test("templates, banner, links and copies come as their windows read them", async () => {
  const { tpl_info_all: all } = await manager().getTmlList();
  expect(all[0]).toMatchObject({ order: "1", user_level: 1, type: 1 });
  await manager().addTmlByTml({ tpl_name: "own", type: 1, cata: "" });
  // Fetches the list anew each time, so the checks see what the server holds after each change.
  const own = async () => (await manager().getTmlList()).tpl_info_custom.map(({ tpl_name }) => tpl_name);
  const { tpl_id: id } = (await manager().getTmlList()).tpl_info_custom.find(({ tpl_name }) => tpl_name === "own")!;
  await manager().renameTml(id, "renamed");
  expect(await own()).toContain("renamed");
  expect(await manager().deleteTml(id)).toBe(true);
  expect(await own()).not.toContain("renamed");
  expect(await manager().getRecommendDocTmlList()).toHaveProperty("tpl_word_item.0.cata_order", "1");

  const { banner } = (await manager().getBannerInfo({ language: "zh-TW" }))!;
  // The program's "zh-TW" goes to the server as "zh_HK", and the picture's address gives it back.
  expect(banner?.left_img).toContain("language=zh_HK");

  const docId = await create("plan");
  rig.world.company.texts.write(docId, "words");
  const link = await manager().docMgr({ func: 2, docId });
  expect(await manager().docInfo({ func: 2, shareCode: link!.share_code! })).toEqual(link);
  const copy = await manager().copyDoc(docId);
  expect(rig.world.company.texts.read(copy!.new_doc_id).text).toBe("words");
  expect(await manager().docInfo({ func: 2, shareCode: "none" })).toBeUndefined();
});

test("a listed document's text is kept here once, but never over what its page has kept", async () => {
  const [first, edited, later] = [await create("first"), await create("edited"), await create("later")];
  rig.world.company.texts.write(first, "words");
  const { LettrioLevelDB: store } = runs.services;
  // A key that begins with document id and vid is what the page stores by itself. The preload must
  // find it and leave this document alone.
  await store.set([{ key: `${edited}_${member.vid}_edits`, value: ["unsent"] }]);
  const preload = (...ids: readonly string[]) =>
    manager().preloadFetchDocsContent(ids.map((docId) => ({ docId, shareCode: "" })));
  const keyOf = (docId: string): string => `${member.vid}_${docId}_keyframes_`;
  const read = (docId: string) => store.get({ _conditions: [{ type: 4, value: keyOf(docId) }] });

  // With the switch off, the call returns before it marks the document as seen. Otherwise the
  // later calls would skip it and its text would never be stored.
  isOfflineWanted = false;
  await preload(first);
  isOfflineWanted = true;
  const before = rig.lastRequest();
  await preload(edited, first);
  await preload(first, "e2_1", later);
  // The queue is served in order, so once this text is there, the two documents before it are done
  // as well.
  await expect.poll(() => read(later)).toBeDefined();
  expect(await read(first)).toMatchObject({ commitId: "", content: { bytes_text: "words", tabheader: [{}] } });
  expect(await read(edited)).toBeUndefined();
  // Three requests are for edited, first and later. The second mention of first is skipped, and
  // "e2_1" is not fetched. The edited one is asked for too, but its answer is dropped.
  const asked = rig.requestsSince(before).filter(({ name }) => name.includes("getcontent"));
  expect(asked).toHaveLength(3);
  await manager().preloadFetchAndSaveWordInfo({ docId: first, shareCode: "" });
  expect(await store.get({ _conditions: [{ type: 4, value: `${member.vid}_${first}_doc_info` }] })).toBeDefined();

  // The preload still holds cookies of the ended session, so the next document is stored only if
  // it signs in again and repeats its request.
  rig.world.documentSessions.end();
  const renewed = await create("renewed");
  await preload(renewed);
  await expect.poll(() => read(renewed)).toBeDefined();
});
