import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";
import { User } from "@/node/model/db_model/public_domain_model/User";
import { PathDamon } from "@/node/service/login/PathDamon";
import { LifeCycler } from "@/node/service/lifecycler/LifeCycler";

const session = { vlUin: "7", nimbraUin: "7", corpId: "12", vid: "22" };

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "nb-life-"))));
afterEach(() => rmSync(folder, { recursive: true }));

const noUsers = new PathDamon({ getOrMakeUser: async () => new User() });

test("each sign-in starts what belongs to the account, in order, and whatever fails holds up nothing else", async () => {
  const preference = new Preference(folder, new Sealer(folder));
  const started: string[] = [];
  const lifeCycler = new LifeCycler(noUsers, preference);
  const steps = [
    () => started.push("first"),
    () => {
      started.push("second");
      throw new Error("does not start");
    },
    () => Promise.reject(new Error("ends badly")),
    () => started.push("third"),
  ];
  const waiting = lifeCycler.waitAppDidLoginPromise().then(() => started.push("seen by others"));
  expect(started).toEqual([]);
  await lifeCycler.onAppDidLogin(session, steps);
  await waiting;
  await lifeCycler.onAppDidLogin({ ...session, vid: "23" }, steps);
  expect(started).toEqual(["first", "second", "third", "seen by others", "first", "second", "third"]);
  expect(await preference.get("client_lastLoginInfoForLoginReport")).toBe('{"corpId":"12","vid":"23"}');
});

test("a drive folder is there before the session is stored, but not in place of a disk that is away, and is told from any other", async () => {
  const user = Object.assign(new User(), { vlUin: "7", rootDirectory: join(folder, "disk/NimbraLocal") });
  const users = { getOrMakeUser: async () => user };
  const lifeCycler = new LifeCycler(new PathDamon(users), new Preference(folder, new Sealer(folder)));
  await lifeCycler.onLoginSuccessBeforeSaveCookie("7");
  expect(existsSync(join(folder, "disk"))).toBe(false); // not plugged in
  mkdirSync(join(folder, "disk"));
  await lifeCycler.onLoginSuccessBeforeSaveCookie("7");
  const mark = await PathDamon.openDriveRoot(user.rootDirectory);
  renameSync(user.rootDirectory, join(folder, "moved"));
  expect(await PathDamon.openDriveRoot(join(folder, "moved"))).toBe(mark);
  expect(await PathDamon.openDriveRoot(user.rootDirectory)).not.toBe(mark);

  const [one, other] = ["7", "8"].map((vlUin) => PathDamon.getDriveRoot(Object.assign(new User(), { vlUin })));
  expect(one).not.toBe(other);
  expect(PathDamon.getDriveRoot({ vlUin: "7", rootDirectory: one! })).toBe(one);
});
