import { Node, type NodeConfig } from "@tiptap/core";
import type { DOMOutputSpec } from "@tiptap/pm/model";
import { markDirectionSigns } from "@/renderer/platform/directionSigns";

type AtomOptions<Field extends string> = {
  readonly name: string;
  /** What it stands for. All of it is text: ids are larger than numbers can be. */
  readonly fields: readonly Field[];
  readonly draw: (fields: Readonly<Record<Field, string>>) => DOMOutputSpec | string;
  /** In copies without markup. */
  readonly text: (fields: Readonly<Record<Field, string>>) => string;
};

/** Names are drawn as everywhere; the fields themselves keep what they are. */
const withMarks = <Field extends string>(fields: Readonly<Record<Field, string>>): Readonly<Record<Field, string>> =>
  Object.fromEntries(Object.entries<string>(fields).map(([name, value]) => [name, markDirectionSigns(value)])) as typeof fields;

/**
 * One sign of the text that stands for something, such as a mention. It can't be selected by itself: arrow keys would do so, and
 * the next key would replace it.
 */
export const inlineAtom = <Field extends string>(
  { name, fields, draw, text }: AtomOptions<Field>,
  more: Partial<NodeConfig> = {},
): Node =>
  Node.create({
    name,
    group: "inline",
    inline: true,
    atom: true,
    selectable: false,
    addAttributes: () =>
      Object.fromEntries(
        fields.map((field) => [
          field,
          {
            default: "",
            validate: "string",
            parseHTML: (element: HTMLElement) => element.getAttribute(`data-${field}`) ?? "",
            renderHTML: (attributes: Readonly<Record<string, string>>) => ({ [`data-${field}`]: attributes[field] }),
          },
        ]),
      ),
    parseHTML: () => [{ tag: `span[data-atom="${name}"]` }],
    renderHTML: ({ node, HTMLAttributes }) => [
      "span",
      { "data-atom": name, class: `nb_atom nb_atom_${name}`, ...HTMLAttributes },
      draw(withMarks(node.attrs as Record<Field, string>)),
    ],
    renderText: ({ node }) => text(node.attrs as Record<Field, string>),
    ...more,
  });
