import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/**
 * After a click into an empty line the browser remembers the caret by what stands before that line: once a picture is put there,
 * it writes above the picture. Setting the caret again, if only where it is, makes it look anew.
 */
export const CaretInEmptyLine = Extension.create({
  name: "caretInEmptyLine",
  addProseMirrorPlugins: () => [
    new Plugin({
      view: () => ({
        update(view, { doc }) {
          if (view.state.doc === doc || view.composing || !view.hasFocus()) return;
          const caret = document.getSelection();
          if (caret?.isCollapsed && caret.anchorNode instanceof Element) caret.collapse(caret.anchorNode, caret.anchorOffset);
        },
      }),
    }),
  ],
});
