/*
 * Checks two things that only a started page can show: that an open dialog moves the keyboard
 * focus area and restores it, and that rendered text follows a change of language.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { overlaysOf } from "@/renderer/components/overlay/overlays";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a question takes the keys from the area that had them, and gives them back", async () => {
  const { app, store } = await openTestPage({ render: () => "" }, {});
  const area = (): string => store.state.folder.focusArea;
  store.commit("folder_setFocusArea", { focusArea: "fileList" });
  const { messages } = overlaysOf(app);
  // Not awaited, since the question stays open until closeAll below.
  void messages.confirm({ message: "?" });
  await flushPromises();
  expect(area()).toBe("other");
  messages.closeAll();
  await flushPromises();
  expect(area()).toBe("fileList");
});

test("an open page speaks another language as soon as Halyx does", async () => {
  const { bridge, root } = await openTestPage(
    {
      template: "",
      render() {
        return (this as unknown as { translate(text: string): string }).translate("最近浏览");
      },
    },
    {},
  );
  expect(root.textContent).toBe("最近浏览");
  bridge.emit("UpdateHalyxLangConfig", "en");
  // Polled, because the new texts are loaded asynchronously after the event.
  await expect.poll(() => root.textContent).toBe("Recent");
});
