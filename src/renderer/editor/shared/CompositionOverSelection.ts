import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/** An input method that writes over a selection leaves a mention at its end: it goes first, while the text is still ours to change. */
export const CompositionOverSelection = Extension.create({
  name: "compositionOverSelection",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          compositionstart({ state, dispatch }) {
            if (!state.selection.empty) dispatch(state.tr.deleteSelection());
            return false;
          },
        },
      },
    }),
  ],
});
