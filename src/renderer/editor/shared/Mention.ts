import { Node } from "@tiptap/core";

export type MentionAttributes = { readonly vid: string; readonly name: string };

/** One who is told of the text. */
export const Mention = Node.create({
  name: "mention",
  group: "inline",
  inline: true,
  atom: true,
  selectable: false, // else the arrow keys select it, and the next key takes its place
  addAttributes: () => ({
    vid: {
      default: "",
      validate: "string",
      parseHTML: (element) => element.dataset["mention"],
      renderHTML: ({ vid }) => ({ "data-mention": String(vid) }),
    },
    name: {
      default: "",
      validate: "string",
      parseHTML: (element) => element.textContent.replace(/^@/, ""),
      renderHTML: () => ({}),
    },
  }),
  parseHTML: () => [{ tag: "span[data-mention]" }],
  renderHTML: ({ node, HTMLAttributes }) => ["span", { class: "nb_mention", ...HTMLAttributes }, `@${node.attrs["name"]}`],
  renderText: ({ node }) => `@${node.attrs["name"]}`,
});
