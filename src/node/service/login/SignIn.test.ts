import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fileItem } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { openTestSignIn, type TestSignIn } from "@/node/service/login/signIn.fixture";
import { SignIns } from "@/node/service/login/SignIns";
import { SignedOutError } from "@/node/service/login/SignedOutError";

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "nb-sign-in-"))));
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const begin = (): TestSignIn =>
  openTestSignIn(join(folder, "store.sqlite"), { corpId: "c", vid: "7" }, { post: async () => ({ body: {} }) } as never);

test("what belongs to a sign-in ends before its store closes, the newest first, whatever fails; then nothing works any more", async () => {
  const signIn = begin();
  const ended: string[] = [];
  signIn.onEnd(async () => {
    await signIn.tables.files.save(fileItem("last.txt"), "test");
    ended.push("transfers");
  });
  signIn.onEnd(() => Promise.reject(new Error("does not end well")));
  signIn.onEnd(async () => {
    await expect(signIn.rest.post("disk/home", {})).rejects.toThrow(SignedOutError);
    ended.push("sync drive");
  });
  await signIn.leave();
  signIn.onEnd(() => ended.push("begun too late"));
  expect(ended).toEqual(["sync drive", "transfers", "begun too late"]);
  await expect(signIn.tables.files.getFileItemById(1)).rejects.toThrow("closed");
  const next = begin();
  expect((await next.tables.files.getFileItemByRemoteFileId("last.txt"))?.name).toBe("last.txt");
  await next.leave();
});

test("the next sign-in begins when the last one has ended, and does not wait for ever", async () => {
  const signIns = new SignIns<string>();
  const over = new AbortController();
  const first = begin();
  await signIns.begin(over.signal, () => ({ signIn: first, services: "first" }));
  let release = (): void => {};
  first.onEnd(() => new Promise<void>((resolve) => (release = resolve)));
  void signIns.end();
  expect(() => signIns.now).toThrow(SignedOutError);
  const second = begin();
  const beginning = signIns.begin(over.signal, () => ({ signIn: second, services: "second" }));
  await new Promise(setImmediate);
  expect(() => signIns.now).toThrow(SignedOutError);
  release();
  await beginning;
  expect(signIns.now.services).toBe("second");

  vi.useFakeTimers();
  second.onEnd(() => new Promise(() => {}));
  const ending = signIns.end();
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  await ending;
});
