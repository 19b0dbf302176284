/*
 * Checks the store of document data on real folders: search by key prefix, separation by member
 * and company, closing at sign-out, and recovery from damage. Each test gets a fresh profile
 * folder, and stores opened within one test share it, which lets a test open the same data a
 * second time.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { LettrioLevelDB } from "@/node/service/document/LettrioLevelDB";

const folder = mkdtempSync(join(tmpdir(), "nb-documents-"));
afterAll(() => rmSync(folder, { recursive: true }));

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(folder, "profile-"));
});

function open(corpId = "7") {
  const over = new AbortController();
  // Does nothing until the store hands over its own closing function through onEnd.
  let end = (): unknown => undefined;
  const onEnd = (close: () => unknown): void => void (end = close);
  const store = new LettrioLevelDB({ vid: "1", corpId, signal: over.signal, onEnd }, userData);
  const leave = async (): Promise<void> => {
    // The abort comes before the closing, so the store already counts as signed out when it is
    // closed.
    over.abort(new Error("signed out"));
    await end();
  };
  // Also runs after a test that has called leave itself, so closing twice must do no harm.
  onTestFinished(leave);
  return { store, leave };
}

const one = (value: string) => ({ _conditions: [{ type: 4, value } as const] });
const below = (lower: string, lowerOpen = false) => ({ type: 1, value: { lower, lowerOpen } }) as const;
const entriesOf = (...keys: readonly string[]) => keys.map((key) => ({ key, value: { of: key } }));

test("keys are found, counted and replaced by what they begin with", async () => {
  const { store } = open();
  await store.set(entriesOf("w2_1_9_edits", "w2_1_9_text", "w2_2_9_text", "w2_1", "w2_1_😀", "w3"));
  const _conditions = [below("w2_1_")];
  expect(await store.getAll({ _conditions }, { keys: true, values: false })).toEqual(["w2_1_9_edits", "w2_1_9_text", "w2_1_😀"]);
  // Keys are grouped up to the next underscore after the prefix. Both "w2_1_9_" keys make one
  // group of 2, while a key without a further underscore stands for itself.
  expect(await store.getAll({ _conditions })).toEqual([
    { key: "w2_1_9_", count: 2 },
    { key: "w2_1_😀", count: 1 },
  ]);
  expect(await store.getAll({ _conditions: [below("")] })).toEqual([
    { key: "w2_", count: 5 },
    { key: "w3", count: 1 },
  ]);
  await store.handle({ method: "deleteAndWrite", params: [_conditions, entriesOf("w2_1_9_text")] });
  // The open bound leaves out the key equal to the prefix: "w2_1" is still stored but not listed.
  expect(await store.getAll({ _conditions: [below("w2_1", true)] }, { keys: true, values: true })).toEqual(
    entriesOf("w2_1_9_text"),
  );
  expect(await store.get(one("w2_1_9_edits"))).toBeUndefined();
  // Every object has a "constructor", so a plain lookup by name would find something to call.
  await expect(store.handle({ method: "constructor" as "get", params: [] })).rejects.toThrow("no such operation");
});

test("each member and company has a store of their own, which nobody opens after the sign-out", async () => {
  const { store, leave } = open();
  await store.set(entriesOf("a"));
  expect(await open("8").store.get(one("a"))).toBeUndefined();
  await leave();
  await expect(open("7").store.get(one("a"))).resolves.toEqual({ of: "a" });
  // Signed out before its first use: the store must refuse to open and give the sign-out as the
  // reason.
  const late = open("9");
  await late.leave();
  await expect(late.store.get(one("a"))).rejects.toThrow("signed out");
});

test("a damaged store goes on with what can be read, and its files are kept", async () => {
  const first = open();
  await first.store.set(entriesOf("unsent"));
  await first.leave();
  const home = join(userData, "lettrioStore");
  // LevelDB finds its current manifest through this file, so the store can't be opened in the
  // usual way any more.
  writeFileSync(join(home, "1_7", "CURRENT"), "\0\0\0\0");
  expect(await open().store.get(one("unsent"))).toEqual({ of: "unsent" });
  expect(readdirSync(home)).toEqual(["1_7", expect.stringMatching(/^1_7\.damaged-\d+$/)]);
});
