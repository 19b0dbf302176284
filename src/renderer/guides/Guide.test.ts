/*
 * Walks through the guide by clicking whatever has the focus and noting each title, then shows it
 * again and leaves it by Escape.
 */
import { nextTick, shallowRef, h } from "vue";
import { expect, test } from "vitest";
import Guide from "@/renderer/guides/Guide.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a new member gets through the guide by Enter alone, or past it by Esc", async () => {
  const isShown = shallowRef(true);
  const guide = () => isShown.value && h(Guide, { isShowGuide: true, "onUpdate:isShowGuide": (is) => (isShown.value = is) });
  const { root } = await openTestPage(guide, {});
  const titles: Array<string | null | undefined> = [];
  // The limit of 5 ends the loop if the guide never closes, so that the titles fail the comparison
  // instead of the test hanging.
  while (isShown.value && titles.length < 5) {
    titles.push(root.querySelector("h1")?.textContent);
    (document.activeElement as HTMLElement).click(); // what Enter does on a button
    await nextTick();
  }
  expect(titles).toEqual(["欢迎使用Nimbra", "共享空间", "安全存储，专业管理"]);

  isShown.value = true;
  await nextTick();
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  expect(isShown.value).toBe(false);
});
