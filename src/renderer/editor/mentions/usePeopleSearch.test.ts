/*
 * Checks what `usePeopleSearch` shows between a new keyword and its answer. `findPeople` is
 * replaced by promises that stay open until the test resolves them by their text.
 */
import { shallowRef } from "vue";
import { expect, test, vi } from "vitest";
import { usePeopleSearch } from "@/renderer/editor/mentions/usePeopleSearch";
import type { FoundPerson } from "@/renderer/members/findPeople";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory uses this map.
 */
const answers = vi.hoisted(() => new Map<string, (found: readonly FoundPerson[]) => void>());
vi.mock("@/renderer/members/findPeople", () => ({
  findPeople: (_platform: unknown, text: string) => new Promise((resolve) => answers.set(text, resolve)),
}));

test("until there is an answer, nobody of an earlier word is taken who isn't called so", async () => {
  const keyword = shallowRef<string>();
  let found!: ReturnType<typeof usePeopleSearch>;
  const setup = () => {
    found = usePeopleSearch(
      () => keyword.value,
      () => true,
    );
    return () => undefined;
  };
  await openTestPage({ setup }, {});
  const search = async (text: string): Promise<void> => {
    // The watcher runs later, so this waits until the lookup has begun; its answer is still open.
    keyword.value = text;
    await vi.waitFor(() => expect(answers.has(text)).toBe(true));
  };
  const seen = () => [found.value.people.map(({ name }) => name), found.value.areOld ?? false];

  await search("谢");
  answers.get("谢")?.(["谢佳", "谢梓轩"].map((name, at) => ({ vid: String(at), name })));
  await vi.waitFor(() => expect(seen()).toEqual([["谢佳", "谢梓轩"], false]));
  await search("谢梓");
  expect(seen()).toEqual([["谢梓轩"], false]);
  // No name held contains "谢立", so the last list stays, marked as old.
  await search("谢立");
  expect(seen()).toEqual([["谢梓轩"], true]);
});
