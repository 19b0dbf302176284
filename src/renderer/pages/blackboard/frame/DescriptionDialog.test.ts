/*
 * Plays through a conflict in the description dialog: a member leaves a draft behind, the stored
 * text changes meanwhile, and the draft is then saved over it. The variable `current` stands for
 * the text on the server, and `saved` collects what reaches modifyBlackboard.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";

vi.mock("@/renderer/platform/keptTexts", () => import("@/renderer/platform/keptTexts.fixture"));
/**
 * Imported dynamically, so that the modules load with the mocked keptTexts.
 */
const { openBoardPage } = await import("@/renderer/pages/blackboard/boardPage.fixture");
const { default: DescriptionDialog } = await import("@/renderer/pages/blackboard/frame/DescriptionDialog.vue");

test("a description takes the place of a colleague's newer one only when the member says so", async () => {
  const saved: unknown[] = [];
  let current = "旧";
  const { board } = await openBoardPage(DescriptionDialog, {
    service(method, [record]) {
      if (method.endsWith("modifyBlackboard")) saved.push(record);
    },
  });
  const press = async (name: string): Promise<void> => {
    const buttons = [...document.querySelectorAll<HTMLElement>("button")];
    buttons.findLast(({ textContent }) => textContent.trim() === name)!.click();
    await flushPromises();
  };
  const open = async (): Promise<void> => {
    // `read` looks at `current` when it is called, so a later change reaches a dialog that is
    // already open.
    const dialog = { visible: true, content: current, blackboard_id: "1", read: async () => current };
    board.store.commit("setBoardDescDialog", dialog);
    await flushPromises();
    await press("编辑");
  };
  await open();
  const field = document.querySelector("textarea")!;
  field.value = "旧的草稿";
  field.dispatchEvent(new Event("input"));
  await flushPromises();
  // Closed without saving; the draft has to outlive this.
  board.store.commit("setBoardDescDialog", { visible: false, content: "" });
  current = "同事的";
  await open();
  expect(document.querySelector("textarea")!.value).toBe("旧的草稿");
  await press("确认");
  // The first confirmation may send nothing, as the text has changed since the draft was begun.
  // Only the second button saves.
  expect(saved).toEqual([]);
  await press("保存");
  expect(saved).toEqual([{ info: { blackboard_id: "1", desc: "旧的草稿" } }]);
});
