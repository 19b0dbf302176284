/*
 * Opens PopUpWindow with a question from the shell's globals and checks that either button asks
 * the controller to close the window.
 */
import { expect, test, vi } from "vitest";
import PopUpWindow from "@/renderer/pages/popup/PopUpWindow.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

test.each(["确定", "取消"])("the window asks its question and closes with %s", async (answer) => {
  const closeWindow = vi.fn(async () => {});
  const invoke = vi.fn(closeWindow);
  const shell = {
    globals: { "popup.htmloption": { title: "删除草稿？", content: "<b>1</b> 份" } },
    modules: { CommonWindowController: { invoke: invoke as never } },
  };
  await openTestPage(PopUpWindow, { shell });
  await vi.waitFor(() => expect(document.body.textContent).toContain("删除草稿？"));
  // The tags must be readable as characters: content drawn as markup would leave only "1 份" in the
  // text.
  expect(document.body.textContent).toContain("<b>1</b> 份");
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent?.includes(answer))?.click();
  await vi.waitFor(() => expect(invoke).toHaveBeenCalledWith("closeWindow"));
});
