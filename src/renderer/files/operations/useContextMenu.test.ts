/*
 * Checks that a request to show the context menu survives until the menu component, which is
 * loaded later, has arrived.
 */
import { mount } from "@vue/test-utils";
import { defineAsyncComponent, h, type Component } from "vue";
import { expect, test, vi } from "vitest";
import { useContextMenu } from "@/renderer/files/operations/useContextMenu";

test("a right click before the menu has been loaded is not lost", async () => {
  // Replaced by the promise's resolve function once loading begins, which lets the test choose the
  // moment of arrival.
  let arrive = (_menu: Component): void => {};
  const LateMenu = defineAsyncComponent(() => new Promise<Component>((resolve) => (arrive = resolve)));
  let menu!: ReturnType<typeof useContextMenu>;
  mount({
    setup() {
      menu = useContextMenu();
      return () => h(LateMenu, { ref: "contextMenu" });
    },
  });
  // Two requests come before the menu exists. The later one wins: it is shown at left 2, top 3,
  // and the folder menu stays closed.
  menu.showForFolder({ clientX: 1, clientY: 1 });
  menu.showForChosen({ clientX: 2, clientY: 3 });
  const [showFileContextMenu, showEmptyFileContextMenu] = [vi.fn(), vi.fn()];
  arrive({ setup: (_props, { expose }) => (expose({ showFileContextMenu, showEmptyFileContextMenu }), () => null) });
  await vi.waitFor(() => expect(showFileContextMenu.mock.calls).toEqual([[{ left: 2, top: 3 }]]));
  expect(showEmptyFileContextMenu).not.toHaveBeenCalled();
});
