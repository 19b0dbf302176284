import { expect, test, vi } from "vitest";
import { texts } from "@/renderer/platform/keptTexts.fixture";

vi.mock("@/renderer/platform/keptTexts", () => import("@/renderer/platform/keptTexts.fixture"));
const { textKeeper } = await import("@/renderer/platform/textKeeper");

test("texts are kept before the click that may close the window, and one that can't be described loses no other", async () => {
  textKeeper.keep("gone", () => {
    throw new Error("its editor has gone");
  });
  let typed = "half";
  textKeeper.keep("task", () => typed);
  typed = "half a title";
  expect(texts.size).toBe(0);
  dispatchEvent(new Event("pointerdown"));
  expect([...texts]).toEqual([["task", "half a title"]]);

  textKeeper.keep("task", () => "sent meanwhile");
  textKeeper.forget("task");
  dispatchEvent(new Event("pagehide"));
  expect(await textKeeper.read("task")).toBeUndefined();
});
