/*
 * Runs the contact controllers against real enciphered files in a temporary folder. Each test gets
 * its own folder, connection helper and ticket, and fills the store mostly through importAll,
 * which imports members and places from the same patches. Some tests then close the store and work
 * on its file directly, to check its format or to damage it. Others check merging, searching and
 * failed imports, and the last reads the logged SQL back to see that the queries use indexes.
 */
import { createDecipheriv, createHmac, pbkdf2Sync } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { ContactDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactDepartmentController";
import { ContactUserController } from "@/node/model/db_model/contact_domain_model/ContactUserController";
import { ContactUserToDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import type { MemberNode, MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { MapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { MapperReportReceiver } from "@/node/model/db_model/logger/MapperReportReceiver";
import { ContactTicketError, MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import { SqliteUtils } from "@/node/lib/SqliteUtils";

const uin = "7";
const corpid = "12";
const ticket = "the company's ticket";
const logQuery = vi.fn<(sql: string) => void>();

let folder: string;
let connections: MapperConnectionHelper;
let departments: ContactDepartmentController;
let users: ContactUserController;
let links: ContactUserToDepartmentController;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-directory-"));
  // The helper hands over its callback for unreadable stores, and the logger passes it on to the
  // report receiver. logQuery stands beside that, so that the last test can see the SQL.
  connections = new MapperConnectionHelper(
    folder,
    (onUnreadable) => new MapperLogger([{ logQuery }, new MapperReportReceiver(onUnreadable)]),
  );
  connections.setContactTicket(ticket, uin);
  departments = new ContactDepartmentController(connections, uin);
  users = new ContactUserController(connections, uin);
  links = new ContactUserToDepartmentController(connections, uin);
});
afterEach(async () => {
  // Closes the store before its folder is deleted.
  await connections.forgetContactTicket();
  rmSync(folder, { recursive: true });
});

/**
 * The given fields are spread last, so a test can replace the made-up name or any other field.
 */
const patch = (vid: number | bigint, partyid: number, member: MemberNode = {}): MemberPatch => ({
  seq: 3,
  member: { corpid, vid, partyid, name: `成员${vid}`, ...member },
});

async function importAll(patches: readonly MemberPatch[], memberIds = new Set<string>()): Promise<void> {
  await users.fastSaveDBModelArrayFromVorlixPatchArray(patches, memberIds);
  await links.fastSaveDBModelArrayFromVorlixPatchArray(patches);
}

test("the file is in SQLCipher 4's form, enciphered with the ticket, and closed without one", async () => {
  await importAll([patch(1, 10)]);
  // The store has to be closed before its file is read below; from here on a read is refused for
  // want of a ticket.
  await connections.forgetContactTicket();
  await expect(users.getAll()).rejects.toThrow(ContactTicketError);

  // A first page: salt, content, initialisation vector, and a signature over the last two and the page number.
  const page = readFileSync(join(folder, `uinContact2_${uin}.sqlite`)).subarray(0, 4096);
  // Bytes 0 to 15 are the salt, 16 to 4015 the content, 4016 to 4031 the initialisation vector and
  // 4032 to 4095 the signature of 64 bytes.
  const salt = page.subarray(0, 16);
  const key = pbkdf2Sync(ticket, salt, 256_000, 32, "sha512");
  const signingSalt = salt.map((byte) => byte ^ 0x3a);
  const signature = createHmac("sha512", pbkdf2Sync(key, signingSalt, 2, 32, "sha512"));
  // The page number goes in as four bytes, lowest first, so page 1 is 1, 0, 0, 0.
  signature.update(page.subarray(16, 4032)).update(Buffer.from([1, 0, 0, 0]));
  expect(signature.digest().equals(page.subarray(4032))).toBe(true);
  // The content is 4,000 bytes, exactly 250 cipher blocks, so there is no padding to remove.
  const decipher = createDecipheriv("aes-256-cbc", key, page.subarray(4016, 4032)).setAutoPadding(false);
  expect(decipher.update(page.subarray(16, 4016)).includes("CREATE TABLE")).toBe(true);
});

/** Changes one byte in each page of the closed file from that one on. */
function damage(file: string, fromPage: number): void {
  const bytes = readFileSync(file);
  // Byte 100 of the first page lies behind the salt, in the enciphered content. A start at page 20
  // gives offset 82,020; Infinity never enters the loop and leaves the bytes as they were.
  for (let at = fromPage * 4096 + 100; at < bytes.length; at += 4096) bytes[at]! ^= 1;
  writeFileSync(file, bytes);
}

const unreadable = [
  { name: "is enciphered with another key", newTicket: "another ticket", damagedFrom: Infinity, refused: 0 },
  { name: "is damaged", newTicket: ticket, damagedFrom: 0, refused: 0 },
  { name: "is damaged where the opening doesn't look", newTicket: ticket, damagedFrom: 20, refused: 1 },
];
test.each(unreadable)("a store that $name gives way to a new one", async ({ newTicket, damagedFrom, refused }) => {
  const file = join(folder, `uinContact2_${uin}.sqlite`);
  const told = vi.fn();
  connections.whenReplaced(told);
  // Five hundred members make the file long enough to reach past page 20; a shorter one would come
  // through the third case undamaged.
  await importAll(Array.from({ length: 500 }, (_, n) => patch(n, 10)));
  await connections.forgetContactTicket();
  damage(file, damagedFrom);
  const before = readFileSync(file);
  connections.setContactTicket(newTicket, uin);
  // Damage that the opening misses shows up at the first read, which fails; the next read already
  // gets the new store. In the other cases the opening notices, and no read fails.
  for (let n = 0; n < refused; n += 1) await expect(users.getAll()).rejects.toMatchObject({ code: "SQLITE_CORRUPT" });
  expect(await users.getAll()).toEqual([]);
  // The old file is kept beside the new one, byte for byte, and the listener hears of the account
  // once.
  expect(readFileSync(`${file}.damaged`).equals(before)).toBe(true);
  expect(told.mock.calls).toEqual([[uin]]);
});

test("an empty key changes nothing", async () => {
  await importAll([patch(1, 10)]);
  connections.setContactTicket("", uin);
  expect(await users.getAll()).toHaveLength(1);
  await connections.forgetContactTicket();
  connections.setContactTicket("", uin);
  await expect(users.getAll()).rejects.toThrow(ContactTicketError);
});

test("what an account still does when the next one is signed in never tries that one's key", async () => {
  await importAll([patch(1, 10)]);
  await connections.forgetContactTicket();
  connections.setContactTicket("another ticket", "8");
  // Trying the key of account 8 on the file of account 7 would make that file look unreadable and
  // have it replaced, as the test with another ticket shows. The read must fail before that.
  await expect(users.getAll()).rejects.toThrow(ContactTicketError);
});

test("the unenciphered file of earlier versions goes three minutes after the first use", async () => {
  const oldFile = join(folder, `uinContact${uin}.sqlite`);
  writeFileSync(oldFile, "");
  // The clock has to be faked before the queue is first asked for, since that call starts the
  // three minutes: 179,999 ms and then one more.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  connections.getContactDataSerialTaskQueue(uin);
  vi.advanceTimersByTime(179_999);
  expect(existsSync(oldFile)).toBe(true);
  vi.advanceTimersByTime(1);
  vi.useRealTimers();
  // The deletion runs on after the timer has fired, so its result is waited for.
  await vi.waitFor(() => expect(existsSync(oldFile)).toBe(false));
});

test("a member of several departments is stored once, with a place in each", async () => {
  await importAll([patch(1, 10), patch(1, 11), patch(2, 10)]);
  // A fourth place, marked as deleted: it is stored, but the lists and the count below must leave
  // it out.
  await links.fastSaveDBModelArrayFromVorlixPatchArray([{ ...patch(2, 11), is_delete: true }]);
  expect((await users.getAll()).map((user) => user.uin)).toEqual(["1", "2"]);
  expect(await links.getPartyIdListByUin(corpid, "1")).toEqual(["10", "11"]);
  expect(await links.getPartyIdListByUin(corpid, "2")).toEqual(["10"]);
  expect(await links.getUserByPartyIdCount(corpid, ["10", "11"])).toBe(2);
  // Ids 1 and 2 in turn, 600 times each. Were repeats not dropped before the ids are cut into
  // chunks of 500, three queries would give both members three times.
  const often = Array.from({ length: 1_200 }, (_, n) => String((n % 2) + 1));
  expect(await users.getUserByUinList(corpid, often)).toHaveLength(2);
});

test("an import that fails keeps whole chunks only, and can be taken up again with the same member ids", async () => {
  const connection = await connections.getContactDataConnection(uin);
  // Member 1500 falls into the second chunk, 1001 to 2000. That chunk is rolled back whole, the
  // first stays and the third is never tried.
  await connection.query(
    "CREATE TRIGGER full BEFORE INSERT ON ContactUser WHEN NEW.uin = '1500' BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  const memberIds = new Set<string>();
  const patches = Array.from({ length: 2_100 }, (_, n) => patch(n + 1, 10));
  const run = (from: number): Promise<void> => users.fastSaveDBModelArrayFromVorlixPatchArray(patches.slice(from), memberIds);
  await expect(run(0)).rejects.toThrow("full");
  expect(await users.getAll()).toHaveLength(1_000);
  await connection.query("DROP TRIGGER full");
  // The same set serves again: 1 to 1000 are still in it and are skipped, 1001 to 2000 were taken
  // out and are added now, and 2001 to 2100 come for the first time.
  await run(0);
  // The count of different ids shows that nobody is lost, the count of rows that nobody is stored
  // twice.
  expect(new Set((await users.getAll()).map((user) => user.uin)).size).toBe(2_100);
  expect(await users.getAll()).toHaveLength(2_100);
});

test("what changes is written over the rows that exist", async () => {
  await importAll([patch(1, 10), patch(2, 10)]);
  const before = await users.getUserDetail(corpid, "2");
  // Member 2 comes with two names, of which the first wins, and with one stored and one new place.
  // Member 3 comes twice for the same place and must get one row.
  const changed = [patch(2, 10, { name: "新名" }), patch(2, 11, { name: "later" }), patch(3, 10), patch(3, 10)];
  await users.save(await users.loadOrCreateDBModelArrayFromVorlixPatchArray(changed, corpid));
  await links.save(await links.loadOrCreateDBModelArrayFromVorlixPatchArray(changed, corpid));
  // Comparing with the row read before, its id included, shows that it was written over and not
  // replaced by a new one.
  expect(await users.getUserDetail(corpid, "2")).toEqual(Object.assign(before!, { name: "新名" }));
  expect(await users.getAll()).toHaveLength(3);
  expect((await links.getAll()).map((link) => `${link.uin}_${link.partyid}`)).toEqual(["1_10", "2_10", "2_11", "3_10"]);

  await links.fastDeleteByCorpIdAndUinAndPartyIdPairObjectList(corpid, [{ uin: 2, partyId: 10 }]);
  expect(await links.getPartyIdListByUin(corpid, "2")).toEqual(["11"]);
});

test("missing values take their defaults, ids keep every digit", async () => {
  // The id is 9223372036854775807, far above what a number holds exactly, so it must go from
  // bigint to text without becoming a number.
  const department = { corpid, partyid: 2n ** 63n - 1n, parentid: 0, party_name: "总部", disp_order: 5 };
  const [first] = await departments.loadOrCreateDBModelArrayFromVorlixPatchArray([{ department }], corpid);
  await departments.save(first!);
  expect(await departments.getDepartmentByParentId(corpid, "0")).toMatchObject([
    { id: 1, seq: "", is_delete: false, partyid: "9223372036854775807", remark: "", disp_order: 5, level: null },
  ]);

  const card = { work_card_image: "card" };
  // A gender of 0 counts as missing. The card image goes before the icon, but an empty one gives
  // way to it.
  await importAll([
    patch(1, 10, { gender: 0, icon_url: "icon", quorvane_info: card }),
    patch(2, 10, { gender: 2, icon_url: "icon", quorvane_info: { work_card_image: "" } }),
  ]);
  expect(await users.getAll()).toMatchObject([
    { gender: "", iconurl: "card" },
    { gender: "2", iconurl: "icon" },
  ]);
});

const searches = [
  { name: "part of a name", key: "雅", found: ["Ann", "Zoe"] },
  { name: "part of an English name, in any case", key: "an", found: ["Ann"] },
  { name: "signs that a pattern would take for others", key: "50%_/", found: ["Bob"] },
  { name: "a single quote", key: "o'n", found: ["Cid"] },
  { name: "part of a name, for a partner", key: "雅", isPartner: true, found: ["Ann"] },
];
test.each(searches)("a search finds $name", async ({ key, isPartner, found }) => {
  // Zoe is stored before Ann, so finding Ann first proves the order by English name. Dora's "500/"
  // would match "50%_/" if its signs worked as wildcards. For partners Zoe's 3 contains bit 2,
  // Ann's 5 doesn't.
  const members = [
    { english_name: "Zoe", name: "雅一", attr2: 3 },
    { english_name: "Ann", name: "雅二", attr2: 5 },
    { english_name: "Bob", name: "50%_/x" },
    { english_name: "Cid", name: "O'Neil" },
    { english_name: "Dora", name: "500/" },
  ];
  await importAll(members.map((member, n) => patch(n + 1, 10, member)));
  // The search methods are given a key that has been through sqliteEscape, not the raw input.
  const escaped = SqliteUtils.sqliteEscape(key);
  const all = await users.searchUser(corpid, escaped, isPartner);
  expect(all.map((user) => user.english_name)).toEqual(found);
  // Members 1 and 3 are Zoe and Bob; a search among them must give what the full search gives, cut
  // down to the two.
  const listed = await users.searchUserByUinList(corpid, escaped, ["1", "3"], isPartner);
  expect(listed).toEqual(all.filter((user) => user.uin === "1" || user.uin === "3"));
});

test("no question about a few rows walks through a table", async () => {
  await connections.getContactDataConnection(uin);
  // The store is opened first, so that statements from the opening don't count.
  logQuery.mockClear();
  await departments.getDepartmentByPartyId(corpid, ["10"]);
  await departments.getDepartmentByParentId(corpid, "10");
  await users.getUserByUinList(corpid, ["1", "2"]);
  await users.searchUserByUinList(corpid, "a", ["1", "2"]);
  await users.getUserDetail(corpid, "1");
  await links.getUserByPartyId(corpid, ["10"]);
  await links.getMembersByPartyId(corpid, ["10"], "a");
  await links.getUserByPartyIdCount(corpid, ["10"]);
  await links.getPartyIdListByUin(corpid, "1");
  await links.getUserGroupDetail(corpid, "1", "10");
  await links.loadOrCreateDBModelArrayFromVorlixPatchArray([patch(1, 10), patch(2, 10)], corpid);
  // Copied out before the EXPLAIN queries run, as those may be logged too.
  const statements = logQuery.mock.calls.map(([sql]) => sql);
  const connection = await connections.getContactDataConnection(uin);
  for (const sql of statements) {
    // An empty JSON list suits json_each, which refuses text that is not JSON, and does no harm in
    // the other places.
    const params = Array.from(sql.matchAll(/\?/g), () => "[]");
    const plan = (await connection.query(`EXPLAIN QUERY PLAN ${sql}`, params)).map(({ detail }) => String(detail));
    // Leaves out steps that don't touch a contact table, such as the walk through json_each.
    const steps = plan.filter((step) => / Contact\w+/.test(step));
    // Each remaining step must be an index search by corpid and at least one more column. A SCAN
    // fails, and so does a search by corpid alone, which would walk through the whole company.
    expect(steps.join("; "), sql).toMatch(/^(SEARCH [^;]*\(corpid=\? AND \w+=\?[^;]*(; |$))+$/);
  }
  // One statement for each of the eleven calls above; without this, a call that logged nothing
  // would go unnoticed.
  expect(statements).toHaveLength(11);
});
