import { expect, test, vi } from "vitest";
import LevelDBView from "@/renderer/pages/leveldb/LevelDBView.vue";
import { jsonTokens } from "@/renderer/pages/leveldb/jsonTokens";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a value is cut where its colour changes, and nothing of it is lost", () => {
  const value = { 'a"b': "\\<b>:", n: [-1.5e3, true, null, "", {}], none: {} };
  const tokens = jsonTokens(value);
  expect(tokens.map(({ text }) => text).join("")).toBe(JSON.stringify(value, undefined, 4));
  expect(tokens.filter(({ kind }) => kind !== "sign").map(({ kind }) => kind)).toEqual([
    "key",
    "string",
    "key",
    "number",
    "boolean",
    "null",
    "string",
    "key",
  ]);
  expect(jsonTokens("x".repeat(5_000_000))).toHaveLength(1);
});

test("a group opens, closes without being read again, and a key shows its value as text", async () => {
  const read: string[] = [];
  const service = (method: string, [query]: readonly unknown[]): unknown => {
    if (method === "LettrioLevelDB.get") return { text: "<i>1</i>" };
    if (method !== "LettrioLevelDB.getAll") return undefined;
    const { lower } = (query as { _conditions: [{ value: { lower: string } }] })._conditions[0].value;
    read.push(lower);
    return lower ? [{ key: "1_a", count: 1 }] : [{ key: "1_", count: 2 }];
  };
  const { root } = await openTestPage(LevelDBView, { service });
  const click = (text: string) =>
    vi.waitFor(() => {
      const row = [...root.querySelectorAll<HTMLElement>("[role=treeitem]")].find((one) => one.textContent?.includes(text));
      (row ?? expect.fail(`no "${text}"`)).click();
    });
  await click("1_ (2)");
  await click("1_a");
  await vi.waitFor(() => expect(root.querySelector("pre")?.textContent).toContain("<i>1</i>"));
  await click("1_ (2)");
  await click("1_ (2)");
  expect(read).toEqual(["", "1_"]);
});
