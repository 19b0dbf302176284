import { Editor } from "@tiptap/core";
import { Fragment, Slice, type Node, type Schema } from "@tiptap/pm/model";
import { TextSelection, type EditorState } from "@tiptap/pm/state";
import type { Mappable } from "@tiptap/pm/transform";
import type { EditorView } from "@tiptap/pm/view";
import { onBeforeUnmount, onMounted, shallowRef, type ShallowRef } from "vue";
import type { Place } from "@/renderer/editor/shared/HeldPlaces";
import { openDocument } from "@/renderer/editor/shared/openDocument";
import type { Command } from "@/renderer/pages/blackboard/components/messageEditor/editor/botCommands";
import {
  documentOf,
  valueOf,
  type EditorChild,
  type EditorValue,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { findTrigger, type Trigger } from "@/renderer/pages/blackboard/components/messageEditor/editor/findTrigger";
import { messageElements } from "@/renderer/pages/blackboard/components/messageEditor/editor/messageElements";

type TextOptions = {
  /** Begins with it, and changes it. */
  readonly value: ShallowRef<EditorValue>;
  readonly label: () => string;
  readonly commands: () => readonly Command[];
  /** Answers whether it has done something. */
  readonly onEnter: () => boolean;
  readonly onUp: () => boolean;
  readonly onPaste: (event: ClipboardEvent) => boolean;
  /** Leads a place in the text before to that in the text after. */
  readonly onChange: (change: Mappable) => void;
};

/** What is being typed at the caret, with the caret's place in the document. */
export type CaretTrigger = Trigger & { readonly at: number };

function triggerIn({ selection }: EditorState): CaretTrigger | undefined {
  const { $from, empty } = selection;
  if (!empty) return undefined;
  const text = $from.nodeBefore?.text ?? "";
  const trigger = findTrigger(text, $from.parentOffset === text.length);
  return trigger && { ...trigger, at: $from.pos };
}

/** The library drops empty lines. */
function asOneText(pasted: string, _place: unknown, _isPlain: boolean, { state: { schema } }: EditorView): Slice {
  const text = pasted.replaceAll("\r", "");
  return new Slice(text === "" ? Fragment.empty : Fragment.from(schema.text(text)), 0, 0);
}

/** Files in an announcement or in notes: a message has their addresses, as when they are copied in the drive. */
function withFileAddresses(pasted: string): string {
  if (!pasted.includes("fileField")) return pasted;
  const { body } = new DOMParser().parseFromString(pasted, "text/html");
  for (const file of body.querySelectorAll<HTMLElement>('[data-atom="fileField"]')) {
    const { filename = "", fileurl: address = "" } = file.dataset;
    file.replaceWith(address === "" ? filename : `${filename} ${address} `);
  }
  return body.innerHTML;
}

/** Texts of documents have several: each becomes a line. */
function inOneParagraph(pasted: Slice, { state: { schema } }: EditorView): Slice {
  const lines: Fragment[] = [];
  pasted.content.descendants((node) => {
    if (node.isTextblock) lines.push(node.content);
    return !node.isTextblock;
  });
  if (lines.length === 0) return pasted;
  const nodes = lines.flatMap(({ content }, at) => [...(at > 0 ? [schema.text("\n")] : []), ...content]);
  return new Slice(Fragment.fromArray(nodes), 0, 0);
}

/** The text of a message, in an element of the page. */
export function useMessageText(place: Readonly<ShallowRef<HTMLElement | null>>, options: TextOptions) {
  const { value, label, commands } = options;
  const trigger = shallowRef<CaretTrigger>();
  let editor: Editor | undefined;

  const type = (text: string) => (): boolean => {
    if (editor) editor.view.dispatch(editor.state.tr.insertText(text).scrollIntoView());
    return true;
  };
  /** The text, not the paragraph around it, which what takes its place would lack. */
  function selectAll(): boolean {
    if (!editor) return false;
    const { doc, tr } = editor.state;
    editor.view.dispatch(tr.setSelection(TextSelection.create(doc, 1, doc.content.size - 1)));
    return true;
  }
  const keys = {
    Enter: options.onEnter,
    "Shift-Enter": type("\n"),
    "Mod-Enter": type("\n"),
    "Ctrl-Enter": type("\n"),
    Tab: type("\t"),
    ArrowUp: options.onUp,
    "Mod-a": selectAll,
  };

  onMounted(() => {
    editor = new Editor({
      element: place.value,
      extensions: messageElements({ keys, commands }),
      editorProps: {
        attributes: () => ({ role: "textbox", "aria-multiline": "true", "aria-label": label() }),
        scrollMargin: 20,
        scrollThreshold: 20,
        handlePaste: (_view, event) => options.onPaste(event),
        transformPastedHTML: withFileAddresses,
        transformPasted: inOneParagraph,
        clipboardTextParser: asOneText,
      },
      onUpdate: ({ editor: { state } }) => (value.value = valueOf(state.doc.toJSON())),
      onTransaction({ editor: { state }, transaction, appendedTransactions }) {
        for (const { mapping } of [transaction, ...appendedTransactions]) options.onChange(mapping);
        trigger.value = triggerIn(state);
      },
    });
    openDocument(editor, documentOf(value.value));
  });
  onBeforeUnmount(() => editor?.destroy());

  const nodesOf = (children: readonly EditorChild[], schema: Schema): readonly Node[] =>
    (documentOf([{ children }]).content?.[0]?.content ?? []).map((node) => schema.nodeFromJSON(node));

  /** Puts it in place of that part of the text, or of the selection. A caret that is there goes behind it. */
  function put(children: readonly EditorChild[], place?: Place): void {
    if (!editor) return;
    const { schema, tr, selection } = editor.state;
    const { from, to } = place ?? selection;
    const nodes = nodesOf(children, schema);
    const end = nodes.reduce((at, { nodeSize }) => at + nodeSize, from);
    tr.replaceWith(from, to, nodes);
    if (selection.from >= from && selection.to <= to) tr.setSelection(TextSelection.create(tr.doc, end)).scrollIntoView();
    editor.view.dispatch(tr);
  }

  return {
    trigger,
    put,
    selection: (): Place => editor?.state.selection ?? { from: 1, to: 1 },
    /** Before all that stands there. The caret stays in its text, and nothing of it can be undone. */
    putFirst(children: readonly EditorChild[]): void {
      if (!editor) return;
      const { schema, tr } = editor.state;
      editor.view.dispatch(
        tr
          .insert(1, [...nodesOf(children, schema)])
          .setMeta("addToHistory", false)
          .scrollIntoView(),
      );
    },
    /** Done when no input method is at work. */
    async composed(): Promise<void> {
      while (editor && !editor.isDestroyed && editor.view.composing) await new Promise((resolve) => setTimeout(resolve, 50));
    },
    putAll: (children: readonly EditorChild[]): void => put(children, { from: 1, to: (editor?.state.doc.content.size ?? 2) - 1 }),
    focus: (): void => editor?.view.focus(),
    caretTo({ clientX: left, clientY: top }: MouseEvent): void {
      const at = editor?.view.posAtCoords({ left, top })?.pos;
      if (!editor || at === undefined) return;
      const { tr } = editor.state;
      editor.view.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(at))));
    },
    /** In the page, of a place in the document; without one, of its end. */
    leftOf: (at?: number): number => editor?.view.coordsAtPos(at ?? editor.state.doc.content.size - 1).left ?? 0,
  };
}
