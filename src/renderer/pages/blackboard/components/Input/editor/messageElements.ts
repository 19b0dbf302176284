/*
 * Builds the schema and key handling of the message editor: one paragraph whose inline content is
 * text, mentions, hashes, pictures and bot commands. For an atom, what is drawn in the field and
 * the plain text that stands for it are set apart, so one can change without the other. The caller
 * hands its shortcuts to `messageElements`, which puts all of it together.
 */
import { Extension, Node, type Extensions } from "@tiptap/core";
import { UndoRedo } from "@tiptap/extensions";
import { emojiPicture, findEmoji } from "@/common/emoji";
import { CompositionOverSelection } from "@/renderer/editor/shared/CompositionOverSelection";
import { inlineAtom } from "@/renderer/editor/shared/inlineAtom";
import { mention } from "@/renderer/editor/shared/mention";
import { getElementStr } from "@/renderer/pages/blackboard/components/Input/editor/editorValue";

/**
 * Exactly one paragraph, not one or more: a second block can't arise, so a line break has to be a
 * character in the text.
 */
const Message = Node.create({ name: "doc", topNode: true, content: "paragraph" });

/** The whole message: its line breaks are signs of the text. */
const Paragraph = Node.create({
  name: "paragraph",
  content: "inline*",
  whitespace: "pre",
  parseHTML: () => [{ tag: "p" }],
  renderHTML: () => ["p", 0],
});

const Text = Node.create({ name: "text", group: "inline" });

const atoms = [
  mention,
  inlineAtom({
    name: "hash",
    fields: ["name", "blackboardId", "creator"],
    draw: ({ name }) => ["span", { title: name }, `#${getElementStr(name)}`],
    text: ({ name }) => `#${name}`,
  }),
  inlineAtom({
    name: "image",
    fields: ["character"],
    draw: ({ character }) => {
      const emoji = findEmoji(character);
      // An unknown character draws as nothing, while `text` below still gives it.
      return emoji ? ["img", { src: emojiPicture(emoji), alt: character, title: character, draggable: "false" }] : "";
    },
    text: ({ character }) => character,
  }),
  inlineAtom({
    name: "botcommand",
    fields: ["cmd", "cmdparm", "webhookid"],
    draw: ({ cmd }) => ["b", cmd],
    // The space parts the command from what is typed behind it: "/build" and "nightly" read
    // "/build nightly".
    text: ({ cmd }) => `${cmd} `,
  }),
];

type Keys = Readonly<Record<string, () => boolean>>;

/** What a message is made of. `keys` come before the library's own; none of them is heard while an input method is at work. */
export const messageElements = (keys: Keys): Extensions => [
  Message,
  Paragraph,
  Text,
  ...atoms,
  UndoRedo,
  CompositionOverSelection,
  Extension.create({ name: "messageKeys", priority: 1000, addKeyboardShortcuts: () => keys }),
];
