import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/** For input methods. An atom at the end of a selection that is typed over would survive. */
export const Composing = Extension.create({
  name: "composing",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          compositionstart(view) {
            if (!view.state.selection.empty) view.dispatch(view.state.tr.deleteSelection());
            return false;
          },
        },
      },
    }),
  ],
});
