import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { Vorlix_HomeFunc as HomeFunc } from "@/common/wire/account";
import { outOfSession } from "@/common/wire/session";
import { Vldiskfilecomm_AuthType as AuthType, Vorlix_SpaceMgrFunc as SpaceMgrFunc } from "@/common/wire/spaces";
import { DriveClient, LinkClient } from "./clients.fixture";
import { openControl } from "./control";
import type { Member } from "./company/company";
import type { Misdeed } from "./faults";
import { decipher } from "./halyx/cipher";
import { startStandins, type Standins } from "./index";

let folder: string;
let standins: Standins;
let link: LinkClient;
let drive: DriveClient;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "standins-test-"));
  standins = await startStandins({ profile: join(folder, "one") });
});
afterAll(async () => {
  await standins.close();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  // The link has to be open before the drive client can sign in, because the sign-in code comes
  // from Halyx.
  link = await LinkClient.open(standins.file);
  drive = await DriveClient.signIn(link);
});
afterEach(async () => {
  // A misdeed that was ordered but not used up would otherwise hit the sign-in of the next test.
  await standins.control.behave();
  link.close();
});

/**
 * Smallest valid bodies; tests append further fields with `&`.
 */
const home = `func=${HomeFunc.kGetBriefInfo}`;
const spaceList = `func=${SpaceMgrFunc.kGetSpaceList}`;
/**
 * Looks at the newest journal entry, so it has to be called before another request is made.
 */
const lastRequest = async () => (await standins.control.requests()).at(-1);

test("a member signs in with Halyx's code and gets every digit of the ids, also of nested ones", async () => {
  const { company } = standins;
  const member = company.members[0] as Member;
  const { data } = await link.ask("halyx_getVid", { isNotNeedCode: true });
  // `toEqual` also rules out extra fields, so no code may come along when none is wanted.
  expect(data).toEqual({ vid: String(member.vid), corpId: String(company.id) });

  const account = await drive.post("disk/home", `${home}&vid=${member.vid}&corpid=${company.id}`);
  // Searches the raw text, because `JSON.parse` would round ids above 2^53 and hide lost digits.
  expect(account.text).toContain(`"uin":${member.vid},`);
  expect(account.text).toContain(`"corpid":${company.id},`);
  const spaces = await drive.post("disk/spacemgr", spaceList);
  expect(spaces.text).toContain(`"auth_list":{"info":[{"id":${company.spacesOf(member)[0]?.grants[0]?.id},`);
});

test("two members share one company: what one changes the other sees", async () => {
  const seat = await standins.join(join(folder, "two"));
  const otherLink = await LinkClient.open(seat.file);
  const other = await DriveClient.signIn(otherLink);
  expect(other.cookies["nimbra_uin"]).not.toBe(drive.cookies["nimbra_uin"]);

  const { vid } = await seat.control.halyx();
  // Chinese characters, a blank and a percent sign in one name show whether it gets through
  // without being escaped or decoded once too often.
  const added = await seat.control.addSpace(vid, "新空间 100%");
  expect((await drive.post("disk/spacemgr", spaceList)).text).toContain(`"space_id":"${added}","type":1,"name":"新空间 100%"`);
  await seat.control.renameSpace(vid, added, "改名后");
  for (const client of [drive, other]) expect((await client.post("disk/spacemgr", spaceList)).text).toContain('"name":"改名后"');

  const mine = await standins.control.spacesOf(drive.cookies["nimbra_uin"] ?? "");
  // Picks a space that the member may only preview, so the renaming has to fail for want of the
  // right.
  const readOnly = mine.find(({ right }) => right === AuthType.kPreviewOnly)?.id ?? "";
  await expect(standins.control.renameSpace(drive.cookies["nimbra_uin"] ?? "", readOnly, "x")).rejects.toThrow("right");

  await seat.close();
  // Closing the seat removed its socket folder, hence ENOENT and not a refused connection. The
  // first member's session must be unaffected.
  await expect(LinkClient.open(seat.file)).rejects.toThrow("ENOENT");
  expect((await drive.post("disk/home", home)).ret).toBe(0);
});

test("a renewed member's earlier session goes on for a while; a code works once", async () => {
  // Copied before `renew` gives the client new cookies; putting the copy back tests the older
  // session.
  const earlier = { ...drive.cookies };
  await drive.renew(link);
  expect(drive.cookies["nimbra_sid"]).not.toBe(earlier["nimbra_sid"]);
  drive.cookies = earlier;
  expect((await drive.post("disk/home", home)).ret).toBe(0);

  const { data } = await link.ask("halyx_getVid");
  // The drive takes both codes as one value joined by a bar, which has to be encoded as `%7C` in
  // the form.
  const login = `code=${encodeURIComponent(`${String(data["code"])}|${String(data["vcode"])}`)}&product=1&from=1`;
  expect((await drive.post("disk/login", login)).ret).toBe(0);
  // The first login used the code up, so the identical body must now fail.
  expect((await drive.post("disk/login", login)).ret).not.toBe(0);
});

test("a stored token signs in until the member signs out", async () => {
  const token = /"pwd":"([^"]+)"/.exec((await drive.renew(link)).text)?.[1];
  const login = `vid=${drive.cookies["nimbra_uin"]}&pwd=${token}&product=1&from=90`;
  // Without cookies, only the token can make the next login succeed.
  drive.cookies = {};
  expect((await drive.post("disk/login", login)).ret).toBe(0);
  expect((await drive.post("disk/logout", `func=1&pwd=${token}&redirect_url=`)).ret).toBe(0);
  // Signing out ends both the session and the stored token, so the login that worked before is
  // refused as well.
  expect((await drive.post("disk/home", home)).ret).toBe(outOfSession);
  expect((await drive.post("disk/login", login)).ret).toBe(outOfSession);
});

/**
 * Each row breaks one rule of the request format or of the session. `why` is part of the reason
 * expected in the journal, and a row without `cgi` goes to `disk/home`.
 */
const unsound = [
  { name: "a field that the record lacks", body: `${home}&corpId=1`, why: 'unknown field "corpId"' },
  { name: "a blank as +", cgi: "disk/spacemgr", body: "func=1&name=a+b", why: "not encoded as URI component" },
  { name: "a number in quotes", body: "func=%221%22", why: '"func" is no number' },
  { name: "a truth value as 1", body: `${home}&wakeup=1`, why: '"wakeup" is no flag' },
  { name: "an id rounded on its way", body: `${home}&vid=1.2e18`, why: '"vid" is no id' },
  { name: "an empty id", body: `${home}&vid=`, why: '"vid" is no id' },
  { name: "JSON instead of a form", body: '{"func":1}', contentType: "application/json", why: "the body is no" },
  { name: "another company", body: `${home}&corpid=1`, why: "no such company" },
  { name: "another member", cgi: "disk/spacemgr", body: `${spaceList}&vid=1`, why: "acting for another member" },
];
test.each(unsound)("refuses and records: $name", async ({ cgi = "disk/home", body, contentType, why }) => {
  // The client learns just that it failed; the reason is checked in the journal, so that a refusal
  // for some other cause doesn't pass.
  expect((await drive.post(cgi, body, { contentType })).ret).not.toBe(0);
  expect(await lastRequest()).toMatchObject({ name: cgi, refusal: expect.stringContaining(why) as string });
});

test("refuses a request without its session cookies, and a client without the company's authority", async () => {
  // One wrong cookie is enough to lose the session, even though the others are still right.
  drive.cookies = { ...drive.cookies, nimbra_skey: "other" };
  expect((await drive.post("disk/home", home)).ret).toBe(outOfSession);
  // Fails while the TLS connection is being made, so the promise rejects and there is no `ret` to
  // look at.
  await expect(drive.post("disk/home", home, { ca: Buffer.alloc(0) })).rejects.toThrow(/certificate/);
});

test("takes lists with and without elements, and the mark that an empty one leaves", async () => {
  // A repeated field makes a list, and the empty pieces from `&&` and the last `&` are passed
  // over. Numbers and flags are recorded as the text that was sent.
  const sent = await drive.post("disk/spacemgr", `${spaceList}&sort_space_id=1&sort_space_id=2&&is_shield=false&`);
  expect(sent.ret).toBe(0);
  expect(await lastRequest()).toMatchObject({ sent: { func: "1", sort_space_id: ["1", "2"], is_shield: "false" } });
});

/** The answer, or "silence" when that is due and nothing comes for a while. */
const outcomeOf = <T>(promise: Promise<T>, due: unknown = "silence"): Promise<T | "silence"> =>
  Promise.race([promise, new Promise<"silence">((done) => due === "silence" && setTimeout(done, 150, "silence"))]);

/**
 * A string is the whole outcome, either an error's message or "silence"; an object is the part of
 * the answer that must match. `runOut` differs by peer: the drive reports the lost session at
 * once, while Halyx still answers 0.
 */
const misdeeds: ReadonlyArray<{ misdeed: Misdeed; fromDrive: unknown; fromHalyx: unknown }> = [
  { misdeed: { kind: "ret", ret: -9048 }, fromDrive: { ret: -9048 }, fromHalyx: { ret: -9048 } },
  { misdeed: { kind: "status", status: 503 }, fromDrive: { status: 503 }, fromHalyx: "status 503" },
  { misdeed: { kind: "cut" }, fromDrive: "read ECONNRESET", fromHalyx: "closed" },
  { misdeed: { kind: "silence" }, fromDrive: "silence", fromHalyx: "silence" },
  { misdeed: { kind: "runOut" }, fromDrive: { ret: outOfSession }, fromHalyx: { ret: 0 } },
];
test.each(misdeeds)("misbehaves once on demand: $misdeed.kind", async ({ misdeed, fromDrive, fromHalyx }) => {
  const message = (error: Error): string => error.message;
  await standins.control.misbehave({ peer: "drive", name: "disk/home", times: 1, misdeed });
  await standins.control.misbehave({ peer: "halyx", name: "halyx_getVid", times: 1, misdeed });
  // The misdeed is bound to `disk/home`, so another address must answer normally and not use it
  // up.
  expect((await drive.post("disk/spacemgr", spaceList)).ret).toBe(0);

  // The 150 ms limit applies only where silence is due, so a slow answer in the other cases isn't
  // taken for silence.
  const answer = await outcomeOf(drive.post("disk/home", home).catch(message), fromDrive);
  expect(answer).toEqual(typeof fromDrive === "string" ? fromDrive : expect.objectContaining(fromDrive as object));
  const reply = await outcomeOf(link.ask("halyx_getVid").catch(message), fromHalyx);
  expect(reply).toEqual(typeof fromHalyx === "string" ? fromHalyx : expect.objectContaining(fromHalyx as object));

  // The misdeed may have closed the link or ended the session, so both are renewed before checking
  // that a single use was all.
  const again = await LinkClient.open(standins.file);
  await drive.renew(again);
  again.close();
  expect((await drive.post("disk/home", home)).ret).toBe(0);
});

test("Halyx answers twice or not in its own language on demand, asks its clients, and can be quit and started again", async () => {
  const { control, file } = standins;
  await control.misbehave({ peer: "halyx", name: "halyx_getVid", nth: 1, misdeed: { kind: "twice" } });
  await control.misbehave({ peer: "halyx", name: "halyx_getVid", nth: 2, misdeed: { kind: "text", text: '{"name":"odd"}' } });
  // Both go out on one link: the first call is answered twice, the second gets a text that doesn't
  // belong to it and so stays unanswered.
  const asked = [link.ask("halyx_getVid"), outcomeOf(link.ask("halyx_getVid").catch(() => {}))];
  expect(await Promise.all(asked)).toMatchObject([{ ret: 0 }, "silence"]);
  // Cuts the name at its first hyphen, which drops the id that an answer carries behind the
  // request's name.
  expect(link.arrived.map(({ name }) => name.replace(/-.*/, ""))).toEqual(
    expect.arrayContaining(["halyx_getVid", "halyx_getVid", "odd"]),
  );

  await control.runHalyx(false);
  await expect(LinkClient.open(file)).rejects.toThrow();
  await control.runHalyx(true);
  // The file from before still leads to the restarted Halyx, so its socket path and keys must not
  // change.
  const again = await LinkClient.open(file);
  // Not awaited yet: it settles only when the client below has replied.
  const answer = control.askFromHalyx("nimbra_getLoginInfo", {});
  const { name } = await again.waitFor((message) => message.name === "nimbra_getLoginInfo");
  const { record } = again.arrived.find((message) => message.name === name) as { record: { ac_id: string } };
  // A reply bears the request's name and its `ac_id`, joined by a hyphen; this is how Halyx finds
  // the question it belongs to.
  again.write({ name: `${name}-${record.ac_id}`, record: { ret: -1000 } });
  expect(await answer).toMatchObject({ ret: -1000 });
  again.close();
});

test("a misdeed hits one function of a shared address, at its n-th call", async () => {
  const misdeed: Misdeed = { kind: "ret", ret: -9010 };
  // Counts calls of this function only, although others share its address.
  await standins.control.misbehave({ peer: "drive", func: SpaceMgrFunc.kGetSpaceList, nth: 2, misdeed });
  const [space] = await standins.control.spacesOf(drive.cookies["nimbra_uin"] ?? "");
  const answers = [];
  for (const body of [spaceList, `func=${SpaceMgrFunc.kGetSpaceInfo}&space_id=${space?.id}`, spaceList, spaceList])
    answers.push((await drive.post("disk/spacemgr", body)).ret);
  // The first list call passes, the space info isn't counted, the next list call is the second and
  // fails, and the third passes again.
  expect(answers).toEqual([0, 0, -9010, 0]);
});

test("a request whose answer is lost has been carried out", async () => {
  await standins.control.misbehave({ peer: "drive", name: "disk/spacemgr", times: 1, misdeed: { kind: "lost" } });
  // ECONNRESET tells the client nothing about whether the space was made; the list shows that it
  // was.
  await expect(drive.post("disk/spacemgr", `func=${SpaceMgrFunc.kCreateSpace}&name=lost`)).rejects.toThrow("ECONNRESET");
  expect((await drive.post("disk/spacemgr", spaceList)).text).toContain('"name":"lost"');
});

test("a delayed answer is a right answer", async () => {
  // Without a name, this hits whatever request reaches the drive next.
  await standins.control.misbehave({ peer: "drive", times: 1, misdeed: { kind: "delay", delayMs: 200 } });
  const answer = drive.post("disk/home", home);
  // The answer takes 200 ms and the wait ends after 150, so it first looks like silence. The race
  // leaves the promise intact, so it can be awaited again.
  expect(await outcomeOf(answer)).toBe("silence");
  expect((await answer).ret).toBe(0);
});

test("a sign-in code that has run out is refused", async () => {
  // Halyx answers as usual here, but the code it gives out is already too old when the drive gets
  // it.
  await standins.control.misbehave({ peer: "halyx", times: 1, misdeed: { kind: "runOut" } });
  expect((await drive.renew(link)).ret).not.toBe(0);
});

test("Halyx enciphers what came enciphered, and never sends the proxy password in the clear", async () => {
  // Account and password go beyond ASCII, so a cipher that mangles UTF-8 would show.
  const proxy = { isSet: true, type: 1, ip: "10.0.0.1", port: 3128, account: "代理", password: "pässwort" };
  await standins.control.changeHalyx({ proxy });
  const { data } = await link.ask("halyx_getHalyxProxyConfig", {}, true);
  expect(link.arrived.at(-1)?.wasEnciphered).toBe(true);
  // The password has a second cipher with a key of its own, so it is still unreadable after the
  // message itself has been deciphered.
  expect(decipher(String(data["password"]), standins.file.keys.proxyPassword)).toBe(proxy.password);

  // Claims to be enciphered but carries a plain keyword, so Halyx has to answer with an error
  // under the same id. `write` sends it as it stands.
  link.write({ name: "halyx_searchContacts", record: { ac_id: "x", is_encrypted: 1, keyword: "a" } });
  await link.waitFor(({ name }) => name === "halyx_searchContacts-x-error");
  await expect(link.ask("halyx_noSuchRequest")).rejects.toThrow("unknown request");
});

test("Halyx speaks for itself, and tells who has changed and when the drive is closed", async () => {
  expect(await standins.control.sendFromHalyx("halyx_openmain", { data: { target: "nimbra" } })).toBeGreaterThan(0);
  // A message that Halyx sends unasked has no id behind its name.
  expect((await link.waitFor(({ name }) => name === "halyx_openmain")).record).toEqual({ data: { target: "nimbra" } });

  // Kept to restore Halyx at the end; the next test would otherwise start with another member and
  // a closed drive.
  const before = await standins.control.halyx();
  const vid = String(standins.company.members[5]?.vid);
  await standins.control.changeHalyx({ vid });
  expect((await link.ask("halyx_getVid")).data["vid"]).toBe(vid);
  await standins.control.changeHalyx({ isDriveOpen: false });
  expect((await link.ask("halyx_getVid")).ret).toBe(-2);
  await standins.control.changeHalyx(before);
});

test("Halyx's address book knows the company", async () => {
  const { company } = standins;
  const member = company.members[3];
  const root = String(company.root.id);
  // Upper case on purpose: the search has to find the name whatever its case.
  const found = await link.ask("halyx_searchContacts", { keyword: member?.englishName.toUpperCase() }, true);
  expect(found.data["persons"]).toContainEqual(expect.objectContaining({ vid: String(member?.vid), name: member?.name }));
  const all = await link.ask(
    "halyx_getUserCountForNimbra",
    { partyList: [root], vidList: [String(member?.vid)], quitList: [] },
    true,
  );
  // The member is also part of the root department, so whoever is named twice must count once.
  expect(all.data["num"]).toBe(company.members.length);
  const below = await link.ask("halyx_getSubDepartmentsForNimbra", { departmentParentId: root }, true);
  const names = (below.data["result"] as Array<{ name: string }>).map(({ name }) => name);
  // Only departments directly below the root are due, in the company's own order, since `toEqual`
  // compares position by position.
  expect(names).toEqual(company.departments.filter(({ parentId }) => parentId === company.root.id).map(({ name }) => name));
});

test("the control address answers only who has the secret, and only its own functions", async () => {
  const { control } = standins.file;
  // Uses nothing but the address and secret from the file, as another process would, and must give
  // the same results as the control in this process.
  const remote = openControl(control);
  expect(await remote.members()).toEqual(await standins.control.members());
  expect((await remote.requests({ peer: "drive", name: "disk/login" })).at(-1)).toMatchObject({ answer: "0" });
  // An error thrown behind the address must reach the caller with its message.
  await expect(remote.addSpace("1", "x")).rejects.toThrow("no member 1");
  await expect(openControl({ ...control, secret: "guessed" }).members()).rejects.toThrow("wrong secret");
  // Objects inherit `toString`, so a plain lookup by name would find it. The secret is right,
  // which leaves the name as the reason for the 404.
  const inherited = await fetch(`${control.address}/toString`, {
    method: "POST",
    headers: { authorization: `Bearer ${control.secret}` },
  });
  expect(inherited.status).toBe(404);
});
