import { nextTick } from "vue";
import { expect, test } from "vitest";
import CloseMinMax from "@/renderer/components/CloseMinMax.vue";
import { openTestPage } from "@/renderer/testPage";

test("the buttons command the window, and the middle one follows the shell whoever changed it", async () => {
  const { root, bridge, app } = await openTestPage(CloseMinMax, { shell: { ownWindow: { isMaximized: true } } });
  const buttons = [...root.querySelectorAll("button")];
  const middle = () => buttons[1]?.getAttribute("aria-label");
  expect(middle()).toBe("向下还原");

  for (const button of buttons) button.click();
  await nextTick();
  const commands = bridge.sent.filter(([name]) => name === "CommonWindowController.invoke").map(([, command]) => command);
  expect(commands).toEqual(["minWindow", "maxWindow", "closeWindow"]);
  expect(middle()).toBe("最大化");

  bridge.emit("MSG_WINDOW_NIMBRA_MAXIMIZE");
  await nextTick();
  expect(middle()).toBe("向下还原");

  app.unmount();
  expect(() => bridge.emit("MSG_WINDOW_NIMBRA_UNMAXIMIZE")).not.toThrow();
});
