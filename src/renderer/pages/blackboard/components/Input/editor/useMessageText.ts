/*
 * Ties a text editor to the life of a component: it is created in `place` on mounting and
 * destroyed before unmounting. Each edit of the document is turned into an `EditorValue` in
 * `value`, which callers can watch, and `load`, `clear` and `insert` go the other way. Until the
 * component is mounted, `editor` is undefined and these do nothing.
 */
import { Editor } from "@tiptap/core";
import { onBeforeUnmount, onMounted, shallowRef, watch, type MaybeRefOrGetter, type ShallowRef, toValue } from "vue";
import { openDocument } from "@/renderer/editor/shared/openDocument";
import {
  documentOf,
  EMPTY,
  valueOf,
  type EditorChild,
  type EditorValue,
} from "@/renderer/pages/blackboard/components/Input/editor/editorValue";
import { messageElements } from "@/renderer/pages/blackboard/components/Input/editor/messageElements";

type TextOptions = {
  readonly initial: EditorValue;
  readonly label: () => string;
  /** It takes no keys, and keeps its text. */
  readonly isResting: MaybeRefOrGetter<boolean>;
  readonly send: () => void;
};

/** The text of a message, in an element of the page. */
export function useMessageText(
  place: Readonly<ShallowRef<HTMLElement | null>>,
  { initial, label, isResting, send }: TextOptions,
) {
  const value = shallowRef(initial);
  const editor = shallowRef<Editor>();

  // Returns a key handler; its `true` tells the editor that the key is dealt with, so the default
  // for Enter or Tab doesn't follow.
  const insertText = (text: string) => (): boolean => {
    const { state, dispatch } = editor.value!.view;
    dispatch(state.tr.insertText(text).scrollIntoView());
    return true;
  };
  const lineBreak = insertText("\n");
  const keys = {
    Enter: () => {
      send();
      return true;
    },
    "Shift-Enter": lineBreak,
    "Mod-Enter": lineBreak,
    "Ctrl-Enter": lineBreak,
    Tab: insertText("\t"),
  };

  onMounted(() => {
    const created = new Editor({
      element: place.value,
      extensions: messageElements(keys),
      editable: !toValue(isResting),
      editorProps: { attributes: () => ({ role: "textbox", "aria-multiline": "true", "aria-label": label() }) },
      onUpdate: ({ editor: { state } }) => (value.value = valueOf(state.doc.toJSON())),
    });
    // The first content goes in before `editor` is set, so nobody who watches `editor` meets it
    // without its text.
    openDocument(created, documentOf(initial));
    editor.value = created;
  });
  onBeforeUnmount(() => editor.value?.destroy());
  // The `false` keeps the editor from emitting an update: resting changes no text, so `value`
  // needs no new reading.
  watch(
    () => toValue(isResting),
    (rests) => editor.value?.setEditable(!rests, false),
  );

  return {
    value,
    editor,
    load(content: EditorValue): void {
      if (!editor.value) return;
      openDocument(editor.value, documentOf(content));
      // Set here too, so that `value` is right whether or not opening the document has triggered
      // `onUpdate`.
      value.value = content;
    },
    // Goes through `this`, so it has to be called on the returned object and not as a function
    // taken out of it.
    clear(): void {
      this.load(EMPTY);
    },
    focus: (): void => editor.value?.view.focus(),
    /** In place of the selection, the caret behind it. */
    insert(children: readonly EditorChild[]): void {
      // The children are wrapped as a whole message to use the same conversion, then only the
      // inline content of its paragraph is taken out.
      const content = documentOf([{ children }]).content?.[0]?.content ?? [];
      editor.value?.chain().focus().insertContent(content).run();
    },
  };
}
