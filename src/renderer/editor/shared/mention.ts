import { inlineAtom } from "@/renderer/editor/shared/inlineAtom";

/** One who is told of the text. The same in all texts, so that it can be copied from one to another. */
export const mention = inlineAtom({
  name: "mention",
  fields: ["character", "uin"],
  draw: ({ character }) => `@${character}`,
  text: ({ character }) => `@${character}`,
});
