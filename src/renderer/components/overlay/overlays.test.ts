/*
 * Mounts a small app into the real document for each test, opens overlays through what
 * `overlaysOf` answers, and judges them by the DOM, the focus and the promised answers. `openPage`
 * builds the page and registers its removal, and `press` sends keys to whatever has the focus, as
 * a browser would. After each step the promises or the fake clock must be moved on before anything
 * is read, since Vue draws and layers take the focus later. The tests share one document and one
 * pile of layers, so none may leave a layer behind.
 */
import { flushPromises } from "@vue/test-utils";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { createApp, h, type VNode } from "vue";
import NBDialog from "@/renderer/components/overlay/NBDialog.vue";
import NBDropMenu from "@/renderer/components/overlay/NBDropMenu.vue";
import NBPopover from "@/renderer/components/overlay/NBPopover.vue";
import { overlaysOf } from "@/renderer/components/overlay/overlays";
import { widgetHostKey } from "@/renderer/components/widgetHost";

afterEach(() => void vi.useRealTimers());

/** A page with a field that has the focus. `shortcuts` tells whether its own keys are on. */
function openPage(content = (): VNode | string => "") {
  // `changes` counts both directions: one hold with its release makes 2, so a second hold during
  // the first would show.
  const shortcuts = { areOn: true, changes: 0 };
  const holdShortcuts = () => {
    Object.assign(shortcuts, { areOn: false, changes: shortcuts.changes + 1 });
    return () => Object.assign(shortcuts, { areOn: true, changes: shortcuts.changes + 1 });
  };
  const app = createApp(() => [h("input", { id: "field" }), content()]).provide(widgetHostKey, { holdShortcuts });
  app.mount(document.body.appendChild(document.createElement("div")));
  // Unmounting comes first, as it is what takes the layers off the pile and their listeners off
  // the window; emptying the body alone would leave them to the next test.
  onTestFinished(() => {
    app.unmount();
    document.body.replaceChildren();
  });
  const field = document.getElementById("field");
  // Before anything opens: a layer notes the focused element during its setup, and hands the focus
  // back to that one.
  field?.focus();
  return { ...overlaysOf(app), shortcuts, field };
}

async function press(key: string): Promise<void> {
  // A dispatched event runs the listeners but not the browser's own action, so Enter here never
  // clicks a button. It must be cancelable, or `preventDefault` would do nothing.
  document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  await flushPromises();
}

const boxes = (): string[] => [...document.querySelectorAll(".nb_messageBox_message")].map((text) => text.textContent);
/**
 * Questions on view together have buttons with the same text; the last in the document is taken.
 */
const buttonOf = (text: string): HTMLButtonElement | undefined =>
  [...document.querySelectorAll("button")].findLast((button) => button.textContent.trim() === text);

test("one key answers one question: the last one asked; then the focus is back where it was", async () => {
  const { messages, field } = openPage();
  const first = messages.confirm({ message: "first" });
  await flushPromises();
  const second = messages.confirm({ message: "second" });
  await flushPromises();

  // The focus goes to the dialog itself, because Enter on one of its buttons is left to that
  // button.
  document.querySelector<HTMLElement>(".nb_mask:last-of-type [role=alertdialog]")?.focus();
  await press("Enter");
  expect([await second, boxes()]).toEqual(["confirm", ["first"]]);
  await press("Escape");
  expect([await first, boxes()]).toEqual(["close", []]);
  expect(document.activeElement).toBe(field);
});

test("the keyboard stays with a question when the page below asks for it", async () => {
  const { messages, field } = openPage();
  const answer = messages.confirm({ message: "first" });
  await flushPromises();
  const button = buttonOf("取消");
  // This makes the button the layer's last focused element, which `bringFocusBack` returns to once
  // the field has taken the focus.
  button?.focus();
  field?.focus();
  await flushPromises();
  expect(document.activeElement).toBe(button);
  await press("Escape");
  await answer;
  expect(document.activeElement).toBe(field);
});

test("beside a popover one writes on, until a question calls for an answer", async () => {
  const { messages, field } = openPage(() =>
    h(NBPopover, { anchor: document.body, label: "panel" }, () => h("button", { id: "inside" })),
  );
  await flushPromises();
  const inside = document.getElementById("inside");
  inside?.focus();
  // With no dialog in the pile, `topLayers` is empty for a popover alone, so nothing fetches the
  // focus back.
  field?.focus();
  await flushPromises();
  expect(document.activeElement).toBe(field);

  const answer = messages.confirm({ message: "?" });
  await flushPromises();
  const asked = document.activeElement;
  // The popover now lies below the question, so its button counts as the page below.
  inside?.focus();
  await flushPromises();
  expect(document.activeElement).toBe(asked);
  await press("Escape");
  await answer;
  expect(document.activeElement).toBe(field);
});

test("every way to leave a question answers it, and runs no more than its own handler", async () => {
  const { messages } = openPage();
  const ran: string[] = [];
  const ask = async (id?: string) => {
    const answer = messages.confirm({
      id,
      title: "title",
      message: "?",
      confirmHandler: () => ran.push("confirm"),
      cancelHandler: () => ran.push("cancel"),
    });
    await flushPromises();
    // Wrapped in an object: an async function that returned the promise itself would wait for the
    // answer, and `await ask()` would never get as far as leaving the question.
    return { answer };
  };
  const ways = {
    confirm: () => buttonOf("确定")?.click(),
    cancel: () => buttonOf("取消")?.click(),
    close: () => document.querySelector<HTMLElement>(".nb_dialog_close")?.click(),
  };
  for (const [want, leave] of Object.entries(ways)) {
    const { answer } = await ask();
    leave();
    expect(await answer).toBe(want);
  }
  // The cross answers "close" but runs the cancel handler, hence "cancel" twice for three
  // questions.
  expect(ran).toEqual(["confirm", "cancel", "cancel"]);

  const [named, other] = [await ask("mine"), await ask()];
  messages.closeById("mine");
  expect(await named.answer).toBe("close");
  await flushPromises();
  expect(boxes()).toHaveLength(1);
  messages.closeAll();
  expect(await other.answer).toBe("close");
  // Still the three from before: taking a question back by `closeById` or `closeAll` runs neither
  // handler.
  expect(ran).toHaveLength(3);
});

test("Enter on a focused button presses that button, and the press that has opened a question does not answer it", async () => {
  const { messages } = openPage();
  const answer = messages.confirm({ message: "?" });
  await flushPromises();
  // A repeated keydown leaves `isNewPress` false, as if Enter had been held since before the
  // question opened.
  const held = new KeyboardEvent("keydown", { key: "Enter", repeat: true, bubbles: true, cancelable: true });
  document.activeElement?.dispatchEvent(held);
  expect(held.defaultPrevented).toBe(true); // the browser would press the focused button
  // `dispatchEvent` answers false when a listener has prevented the event, so true means that the
  // character got through.
  const isCharacterHeard = (): boolean =>
    document.activeElement?.dispatchEvent(new KeyboardEvent("keypress", { key: "Enter", bubbles: true, cancelable: true })) ??
    false;
  expect(isCharacterHeard()).toBe(false); // of a key that went down before

  buttonOf("取消")?.focus();
  await press("Enter");
  expect(isCharacterHeard()).toBe(true);
  expect(boxes()).toHaveLength(1); // left to the button itself
  buttonOf("取消")?.click();
  expect(await answer).toBe("cancel");
});

test("the page's shortcuts are off exactly while a dialog is on view, hidden ones don't count", async () => {
  const { messages, openDialog, shortcuts } = openPage();
  const hidden = openDialog(NBDialog, { visible: false, title: "hidden" });
  await flushPromises();
  expect(shortcuts.areOn).toBe(true);

  const dialog = openDialog(NBDialog, { title: "shown" });
  void messages.alert({ message: "?" });
  await flushPromises();
  expect(shortcuts.areOn).toBe(false);
  // The dialog that caused the hold goes first, while the alert above it still needs the shortcuts
  // off.
  dialog.close();
  await flushPromises();
  expect(shortcuts.areOn).toBe(false);
  messages.closeAll();
  hidden.close();
  await flushPromises();
  // Two layers, yet only 2 changes: one hold with the first, one release after the last.
  expect(shortcuts).toEqual({ areOn: true, changes: 2 });
});

test("a dialog asks its owner before it closes", async () => {
  const { openDialog } = openPage();
  // The first click is refused with false; the second gets undefined, which does not refuse.
  const answers = [false, undefined];
  const beforeClose = (done: (mayClose?: unknown) => void) => done(answers.shift());
  const { closed } = openDialog(NBDialog, { title: "form", beforeClose });
  await flushPromises();
  const cross = document.querySelector<HTMLElement>(".nb_dialog_close");
  cross?.click();
  await flushPromises();
  expect(cross?.isConnected).toBe(true);
  cross?.click();
  await closed;
  await flushPromises();
  expect(cross?.isConnected).toBe(false);
});

test("a toast takes the place of the last one; tips stand side by side, and wait while the pointer is on them", async () => {
  vi.useFakeTimers();
  const { messages } = openPage();
  const shown = async (): Promise<string[]> => {
    // Advancing by 0 ms lets pending work finish without using up any of the time measured below.
    await vi.advanceTimersByTimeAsync(0);
    return [...document.querySelectorAll(".nb_note")].map((note) => note.textContent);
  };
  for (const message of ["a", "b", "c"]) messages.toast({ message });
  expect(await shown()).toEqual(["c"]);
  // Time for the toast to go, as `shown` counts toasts and tips alike.
  await vi.advanceTimersByTimeAsync(3000);

  for (const message of ["a", "b"]) messages.tips({ message });
  expect(await shown()).toEqual(["a", "b"]);
  const [first] = document.querySelectorAll(".nb_note");
  first?.dispatchEvent(new PointerEvent("pointerenter"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await shown()).toEqual(["a"]);
  first?.dispatchEvent(new PointerEvent("pointerleave"));
  // Leaving starts a wait of 2000 ms: the tip is there after 1999 and gone 1 ms later.
  await vi.advanceTimersByTimeAsync(1999);
  expect(await shown()).toEqual(["a"]);
  await vi.advanceTimersByTimeAsync(1);
  expect(await shown()).toEqual([]);
});

test("a drop menu that nobody cares for closes 20 s after it has opened, not after it was made", async () => {
  vi.useFakeTimers();
  const changes: string[] = [];
  const listeners = { onToggleclick: (change: string) => changes.push(change), onHide: () => changes.push("hidden") };
  openPage(() => h(NBDropMenu, { content: [{ key: 1, value: "one" }], ...listeners }, () => h("button", "toggle")));
  // Longer than the 20 s limit, so a countdown begun at mounting would already have reported
  // something.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(changes).toEqual([]);

  buttonOf("toggle")?.click();
  await vi.advanceTimersByTimeAsync(19_999);
  expect(document.querySelector("#dropdown")?.textContent).toBe("one");
  await vi.advanceTimersByTimeAsync(1);
  expect([changes, document.querySelector("#dropdown")]).toEqual([["show", "hidden"], null]);
});

test("a line over the page goes by itself or when it is told to", async () => {
  const { messages } = openPage();
  const lines = (): string[] => [...document.querySelectorAll(".nb_superDialog")].map((line) => line.textContent);
  const stays = messages.superDialog("stays");
  messages.superDialog.scroll({ message: "goes", duration: 50 });
  // Polling runs on real time, and both lines must be seen together within the 50 ms that the
  // second one stays.
  await expect.poll(lines).toEqual(["stays", "goes"]);
  await expect.poll(lines).toEqual(["stays"]);
  stays.close();
  await expect.poll(lines).toEqual([]);
});
