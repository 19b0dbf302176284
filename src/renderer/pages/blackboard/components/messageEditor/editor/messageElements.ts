/*
 * Defines the schema and behavior of the message editor: one paragraph of text in which mentions,
 * board links, emoji and bot commands stand as single inline signs. `messageElements` bundles the
 * nodes with undo, shared caret and composition handling, the caller's keys and a plugin that
 * turns a typed command into its element. Node names and fields mirror the children of
 * `EditorValue`, since values are converted to and from this document by those names.
 */
import { Extension, Node, type Extensions } from "@tiptap/core";
import { UndoRedo } from "@tiptap/extensions";
import { Plugin, Selection } from "@tiptap/pm/state";
import { emojiPicture, findEmoji } from "@/common/emoji";
import { CompositionOverSelection } from "@/renderer/editor/shared/CompositionOverSelection";
import { inlineAtom } from "@/renderer/editor/shared/inlineAtom";
import { CaretAfterFocus } from "@/renderer/editor/shared/CaretAfterFocus";
import { mention } from "@/renderer/editor/shared/mention";
import { findTyped, wordOf, type Command } from "@/renderer/pages/blackboard/components/messageEditor/editor/botCommands";
import { getElementStr } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";

/**
 * Exactly one paragraph: `typedCommands` relies on this for its positions, and `valueOf` reads no
 * second one.
 */
const Message = Node.create({ name: "doc", topNode: true, content: "paragraph" });

/** The whole message: its line breaks are signs of the text. */
const Paragraph = Node.create({
  name: "paragraph",
  content: "inline*",
  whitespace: "pre",
  parseHTML: () => [{ tag: "p" }],
  // The 0 is ProseMirror's mark for the place where the content goes.
  renderHTML: () => ["p", 0],
});

const Text = Node.create({ name: "text", group: "inline" });

/**
 * `documentOf` and `valueOf` copy attributes by name, so renaming a field here without its type in
 * `editorValue` breaks drafts.
 */
const atoms = [
  mention,
  inlineAtom({
    name: "hash",
    fields: ["name", "blackboardId", "creator"],
    // The name is shortened for display only; the tooltip and the text form keep it whole.
    draw: ({ name }) => ["span", { title: name }, `#${getElementStr(name)}`],
    text: ({ name }) => `#${name}`,
  }),
  inlineAtom({
    name: "image",
    fields: ["character"],
    draw: ({ character }) => {
      const emoji = findEmoji(character);
      return emoji ? ["img", { src: emojiPicture(emoji), alt: character, title: character, draggable: "false" }] : "";
    },
    text: ({ character }) => character,
  }),
  inlineAtom({
    name: "botcommand",
    fields: ["cmd", "cmdparm", "webhookid"],
    draw: ({ cmd }) => ["b", cmd],
    // The blank matches `textOf` and `getPlaintext`, and parts the command from what follows.
    text: ({ cmd }) => `${cmd} `,
  }),
];

/** A command that was typed whole becomes one sign. Both are undone together; what an input method is writing is left alone. */
const typedCommands = (commands: () => readonly Command[]): Extension =>
  Extension.create({
    name: "typedCommands",
    addProseMirrorPlugins: () => [
      new Plugin({
        appendTransaction(changes, _before, { doc, schema, tr }) {
          if (!changes.some(({ docChanged }) => docChanged) || changes.some((change) => change.getMeta("composition")))
            return undefined;
          const paragraph = doc.firstChild;
          // A command counts only if it is the sole content: with an element beside the text there
          // is more than one child. A lone element has no text and is looked up as "".
          const typed = paragraph?.childCount === 1 && findTyped(paragraph.firstChild?.text ?? "", commands());
          if (!typed) return undefined;
          const { type, ...attrs } = wordOf(typed);
          // Position 1 lies just inside the paragraph and `size - 1` just before its end. For
          // "/ab" the size is 5, so 1 to 4 is replaced, the three signs typed.
          tr.replaceWith(1, doc.content.size - 1, schema.nodes[type]!.create(attrs));
          return tr.setSelection(Selection.atEnd(tr.doc));
        },
      }),
    ],
  });

type Options = {
  /** They come before the library's own; none of them is heard while an input method is at work. */
  readonly keys: Readonly<Record<string, () => boolean>>;
  /**
   * Asked anew when a change leaves a single child, so the list may change while the editor lives.
   */
  readonly commands: () => readonly Command[];
};

/** What a message is made of. */
export const messageElements = ({ keys, commands }: Options): Extensions => [
  Message,
  Paragraph,
  Text,
  ...atoms,
  UndoRedo,
  CompositionOverSelection,
  CaretAfterFocus,
  typedCommands(commands),
  Extension.create({ name: "messageKeys", priority: 1000, addKeyboardShortcuts: () => keys }),
];
