import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { limitFileSize } from "@/common/node/fullDisk.fixture";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";

let userData: string;
let file: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), "nb-pref-"));
  file = join(userData, "Constants.json");
});
afterEach(() => rmSync(userData, { recursive: true }));

const open = (): Preference => new Preference(userData, new Sealer(userData));

test("keeps values over a restart, credentials sealed", async () => {
  const first = open();
  await first.set("nimbra_sid", "the session");
  await first.set("bounds", { x: 1 });
  await first.set("gone", 1);
  await first.remove("gone");

  const second = open();
  expect(await second.getAll()).toEqual({ nimbra_sid: "the session", bounds: { x: 1 } });
  expect(readFileSync(file, "utf8")).not.toContain("the session");
  expect(statSync(file).mode & 0o077).toBe(0);
});

test("reads credentials of before sealing; one that can't be unsealed is empty", async () => {
  writeFileSync(file, JSON.stringify({ nimbra_sid: "clear", nimbra_pwd: "sealed:1:damaged" }));
  expect(await open().getAll()).toEqual({ nimbra_sid: "clear", nimbra_pwd: "" });
});

test("keeps credentials again after the key that seals them was cut off", async () => {
  writeFileSync(join(userData, "seal.key"), "cut");
  await open().set("nimbra_sid", "the session");
  expect(await open().get("nimbra_sid")).toBe("the session");
});

test("gives copies, keeps the object given, and tells missing from null", async () => {
  const preference = open();
  const given = { x: 1 };
  await preference.set("bounds", given);
  (await preference.get<typeof given>("bounds"))!.x = 2;
  expect(await preference.get("bounds")).toEqual({ x: 1 });
  given.x = 3;
  expect(await preference.get("bounds")).toEqual({ x: 3 });
  expect([await preference.get("constructor"), await preference.has("constructor")]).toEqual([undefined, false]);
});

test("a damaged file is emptied and kept beside", async () => {
  writeFileSync(file, '{"a": 1');
  expect(await open().get("a")).toBe(undefined);
  expect([file, `${file}.damaged`].map((one) => readFileSync(one, "utf8"))).toEqual(["{}", '{"a": 1']);
});

test("what a process has left that was killed while it wrote goes at the next start, and nothing else", async () => {
  const { pid: ended } = spawnSync("true");
  const names = [`Constants.json.${process.ppid}`, "Constants.json.damaged", `main_pref.json.${ended}`];
  for (const name of [...names, `Constants.json.${ended}`]) writeFileSync(join(userData, name), "");
  await open().get("a");
  expect(readdirSync(userData)).toEqual(names.toSorted());
});

test("a disk that fills up while the file is written costs no value, neither of before nor of this run", async () => {
  onTestFinished(() => limitFileSize("unlimited"));
  await open().set("a", 1);
  const preference = open();
  await preference.get("a");
  const before = readFileSync(file, "utf8");
  const long = "b".repeat(2000);
  limitFileSize(1000);
  await preference.set("b", long);
  limitFileSize("unlimited");
  expect([readFileSync(file, "utf8"), await preference.get("b"), readdirSync(userData)]).toEqual([
    before,
    long,
    ["Constants.json"],
  ]);
  await preference.set("b", long);
  expect(await open().getAll()).toEqual({ a: 1, b: long });
});

test("fails towards nobody when the file can't be read", async () => {
  mkdirSync(file);
  const preference = open();
  await preference.set("a", 1, true);
  expect([await preference.get("a"), await preference.getAll()]).toEqual([null, null]);
});
