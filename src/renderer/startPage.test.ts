import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { overlaysOf } from "@/renderer/components/overlay/overlays";
import { openTestPage } from "@/renderer/testPage";

test("a question takes the keys from the area that had them, and gives them back", async () => {
  const { app, store } = await openTestPage({ render: () => "" }, {});
  const area = (): string => store.state.folder.focusArea;
  store.commit("folder_setFocusArea", { focusArea: "fileList" });
  const { messages } = overlaysOf(app);
  void messages.confirm({ message: "?" });
  await flushPromises();
  expect(area()).toBe("other");
  messages.closeAll();
  await flushPromises();
  expect(area()).toBe("fileList");
});
