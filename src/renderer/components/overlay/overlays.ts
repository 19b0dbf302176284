/*
 * Gives a Vue app one shared set of overlays, drawn outside the component that asks for them. The
 * first call of overlaysOf creates a stage, builds the messages on it and provides both on the
 * app; later calls find them by injection. Message boxes go through openDialog, super dialogs and
 * loading masks straight to the stage's show, while toasts and tips share one reactive set that a
 * single NoteStack draws. Components come in through useMessages and useDialogs, which need a
 * current instance.
 */
import {
  defineAsyncComponent,
  getCurrentInstance,
  inject,
  mergeProps,
  shallowReactive,
  shallowRef,
  type App,
  type InjectionKey,
} from "vue";
import { createStage, type OpenDialog } from "@/renderer/components/overlay/stage";
import LoadingMask from "@/renderer/components/overlay/LoadingMask.vue";
import type {
  BoxAnswer,
  BoxOptions,
  Messages,
  Note,
  SuperDialogOptions,
  TipOptions,
} from "@/renderer/components/overlay/messages";
import NBMessageBox from "@/renderer/components/overlay/NBMessageBox.vue";
import NoteStack, { type ShownNote } from "@/renderer/components/overlay/NoteStack.vue";

const SuperDialog = defineAsyncComponent(() => import("@/renderer/components/overlay/SuperDialog.vue"));

function createMessages(show: ReturnType<typeof createStage>, openDialog: OpenDialog): Messages {
  // Keyed by the handle and not by the id, so two open boxes may carry the same id; closeById then
  // closes both.
  const boxes = new Map<object, { readonly id: string; readonly close: () => void }>();
  const notes = shallowReactive(new Set<ShownNote>());
  const counts = { Messagebox: 0, Toast: 0, Tips: 0 };
  show(NoteStack, () => ({ notes }));

  // The default is evaluated only when no id is given, so the counter moves for unnamed boxes
  // alone: the first becomes Messagebox_1.
  function msgbox({ id = `Messagebox_${++counts.Messagebox}`, ...options }: BoxOptions): Promise<BoxAnswer> {
    return new Promise((resolve) => {
      const box = openDialog(NBMessageBox, { ...options, onAnswer: resolve });
      boxes.set(box, { id, close: box.close });
      // An answer given before is the one that counts.
      void box.closed.then(() => {
        boxes.delete(box);
        // Settles a box that was closed without an answer, as by closeAll; otherwise the promise
        // is already settled and this does nothing.
        resolve("close");
      });
    });
  }

  function addNote(kind: ShownNote["kind"], id: string, options: TipOptions): Note {
    const note: ShownNote = { kind, id, options, close: () => void notes.delete(note) };
    notes.add(note);
    return note;
  }

  function superDialog(given: SuperDialogOptions | string, type?: SuperDialogOptions["type"]): Pick<Note, "close"> {
    // A type inside the given object wins over the preset, because it is spread later.
    const options = { type, ...(typeof given === "string" ? { message: given } : given) };
    const isClosed = shallowRef(false);
    // Only raises the flag that the dialog receives; its entry leaves the stage when the component
    // emits "close".
    const close = (): void => void (isClosed.value = true);
    show(SuperDialog, (remove) => ({ options, isClosed, onTimeout: close, onClose: remove }));
    return { close };
  }

  /** Beside the left bar the middle lies further right. */
  const contentOffset = (): string => `${(document.getElementById("frameSidebar")?.offsetWidth ?? 0) / 2}px`;

  return {
    msgbox,
    alert: (options) => msgbox({ ...options, showCancelButton: false, showConfirmButton: true }),
    confirm: (options) => msgbox({ ...options, showCancelButton: true, showConfirmButton: true }),
    closeById: (id) => boxes.forEach((box) => box.id === id && box.close()),
    closeAll: () => boxes.forEach((box) => box.close()),
    toast(options) {
      // One toast at a time, while tips stay. Deleting the current entry of a Set during its
      // iteration skips no other.
      for (const note of notes) if (note.kind === "toast") note.close();
      return addNote("toast", `Toast_${++counts.Toast}`, { duration: 3000, offsetX: contentOffset(), ...options });
    },
    tips: (options) => addNote("tip", `Tips_${++counts.Tips}`, { duration: 2000, offsetX: contentOffset(), ...options }),
    superDialog: Object.assign((options: SuperDialogOptions | string) => superDialog(options), {
      normal: (options: SuperDialogOptions | string) => superDialog(options, "normal"),
      scroll: (options: SuperDialogOptions | string) => superDialog(options, "scroll"),
    }),
    loading: ({ fullscreen = false, target } = {}) => show(LoadingMask, () => ({ target: fullscreen ? undefined : target })),
  };
}

/** What lies above a page and belongs to none of its components. */
export type PageOverlays = { readonly openDialog: OpenDialog; readonly messages: Messages };

const overlaysKey: InjectionKey<PageOverlays> = Symbol("overlays");

/** Also for code outside of components. */
export function overlaysOf(app: App): PageOverlays {
  // The explicit default keeps Vue from warning when nothing has been provided yet, which is the
  // normal first call.
  const known = app.runWithContext(() => inject(overlaysKey, undefined));
  if (known) return known;
  const show = createStage(app);
  // mergeProps keeps an onClose of the caller beside the one that removes the dialog, so both run.
  const openDialog: OpenDialog = (component, props) =>
    show(component, (close) => mergeProps(props as Record<string, unknown>, { onClose: close }) as typeof props);
  const overlays = { openDialog, messages: createMessages(show, openDialog) };
  app.provide(overlaysKey, overlays);
  return overlays;
}

function overlaysHere(): PageOverlays {
  // Null in event handlers and other late callbacks, so fetch the messages during setup and keep
  // them.
  const component = getCurrentInstance();
  if (!component) throw new Error("only the setup of a component knows its page");
  return overlaysOf(component.appContext.app);
}

export const useMessages = (): Messages => overlaysHere().messages;
export const useDialogs = (): Pick<PageOverlays, "openDialog"> => overlaysHere();
