/*
 * Mounts a small page with one row that holds a button and a field, lets useFileListKeys bind its
 * keys there, and dispatches synthetic keydown events at it. Actions that are not given outright
 * only write their name into a shared array, so each test compares that array, in order, with what
 * it expects. The area that has the keyboard is set in the store after mounting, which works
 * because the key handlers read it anew at each press.
 */
import { h, shallowRef } from "vue";
import { expect, test, vi } from "vitest";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useFileListKeys, type FileListActions } from "@/renderer/files/useFileListKeys";
import { openTestPage } from "@/renderer/testPage.fixture";

const file = { id: "f", type: 2 } as UIFileItem;

async function openList(focusArea = "fileList") {
  const called: string[] = [];
  const given: Partial<FileListActions<{ id: string }>> = {
    getSelectedFileList: () => [file],
    fileOperationClick: (key) => called.push(key),
    // Given outright, since the recorder below returns the new length from push: that is truthy,
    // and would mean an open menu or a waiting key, which stops the keys.
    isContextMenuShowed: () => false,
    isWaiting: () => false,
    chooseMarked: () => {},
  };
  const actions = new Proxy(given, {
    get: (own, name: string) => (name in own ? own[name as keyof typeof own] : () => called.push(name)),
  }) as FileListActions<{ id: string }>;
  const list = shallowRef<HTMLElement | null>(null);
  const page = await openTestPage(
    {
      setup() {
        useFileListKeys(actions, { directory: { id: "d" }, currentFileListViewType: "list", list });
        return () =>
          h("div", { ref: list }, [
            h("div", { id: "row", tabindex: 0 }, [h("button", { id: "button" }), h("input", { id: "field" })]),
          ]);
      },
    },
    {},
  );
  page.store.commit("folder_setFocusArea", { focusArea });
  // Returns whether a handler claimed the key. An id that no element has, such as "body", falls
  // back to the body itself.
  const press = (key: string, on = "row", init: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init });
    (document.getElementById(on) ?? document.body).dispatchEvent(event);
    return event.defaultPrevented;
  };
  return { ...page, called, press };
}

test("keys act from the page and from a row, while buttons and fields in it keep theirs", async () => {
  const { called, press } = await openList();
  expect([press("ArrowUp", "body"), press("F2"), press(" ", "button"), press("Delete", "field")]).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(called).toEqual(["selectBefore", "rename"]);
});

test("while another area has the keyboard, only copying and pasting are left", async () => {
  const { called, press } = await openList("leftBar");
  // ctrl+a is dropped, as it needs the list's own area; copying and pasting are decided before the
  // target is looked at, hence also from the button.
  for (const key of ["a", "c", "v"]) press(key, "row", { ctrlKey: true });
  press("v", "button", { ctrlKey: true });
  expect(called).toEqual(["copyByKeyBoard", "pasteByKeyBoard", "pasteByKeyBoard"]);
});

test("a key that is held down walks through the list, and does everything else once", async () => {
  const { called, press } = await openList();
  for (const repeat of [false, true, true]) {
    press("ArrowDown", "row", { repeat });
    press("Enter", "row", { repeat });
    press("v", "row", { ctrlKey: true, repeat });
  }
  expect(called).toEqual(["selectNext", "downloadAndOpen", "pasteByKeyBoard", "selectNext", "selectNext"]);
});

test("the space key opens the preview, and closes the one that is open", async () => {
  const { called, press, store } = await openList();
  // The clock stands still: the first press sets the next start to 1200, so the second, still at
  // 1000, is dropped. Closing returns before the time is checked.
  vi.spyOn(performance, "now").mockReturnValue(1_000);
  press(" ");
  press(" ");
  store.commit("updateHasExistQuitLookFlag", true);
  press(" ");
  expect(called).toEqual(["downloadAndQuickLook", "closePreviewFile"]);
  expect(store.state.config.hasExistQuitLookFlag).toBe(false);
});
