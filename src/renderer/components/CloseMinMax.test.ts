import { h, nextTick } from "vue";
import { expect, test } from "vitest";
import CloseMinMax from "@/renderer/components/CloseMinMax.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

const commandsOf = (sent: ReadonlyArray<readonly unknown[]>): readonly unknown[] =>
  sent.filter(([name]) => name === "CommonWindowController.invoke").map(([, command]) => command);

test("the buttons command the window, and the middle one follows the shell whoever changed it", async () => {
  const { root, bridge, app } = await openTestPage(CloseMinMax, { shell: { ownWindow: { isMaximized: true } } });
  const buttons = [...root.querySelectorAll("button")];
  const middle = () => buttons[1]?.getAttribute("aria-label");
  expect(middle()).toBe("向下还原");

  for (const button of buttons) button.click();
  await nextTick();
  expect(commandsOf(bridge.sent)).toEqual(["minWindow", "maxWindow", "closeWindow"]);
  expect(middle()).toBe("最大化");

  bridge.emit("MSG_WINDOW_NIMBRA_MAXIMIZE");
  await nextTick();
  expect(middle()).toBe("向下还原");

  app.unmount();
  expect(() => bridge.emit("MSG_WINDOW_NIMBRA_UNMAXIMIZE")).not.toThrow();
});

test("a Mac's window in full screen can't be minimised; an owner that asks for the clicks decides itself", async () => {
  const mac = { facts: { platformBranch: "mac" as const }, ownWindow: { isFullScreen: true } };
  const { root, bridge } = await openTestPage(CloseMinMax, { shell: mac });
  root.querySelector<HTMLElement>(".closeMinMax_min")?.click();
  expect(commandsOf(bridge.sent)).toEqual([]);

  let closes = 0;
  const own = await openTestPage(() => h(CloseMinMax, { native: false, onClose: () => closes++ }), {});
  own.root.querySelector<HTMLElement>(".closeMinMax_close")?.click();
  expect([closes, commandsOf(own.bridge.sent)]).toEqual([1, []]);
});
