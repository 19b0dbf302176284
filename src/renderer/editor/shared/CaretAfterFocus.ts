import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/** Where the next letter stands when the keyboard has just come to the text. */
export const CaretAfterFocus = Extension.create({
  name: "caretAfterFocus",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          /**
           * For 200 ms after a focus the library takes a caret at the very start for the browser's doing, and puts it back. After a key it
           * is the member's: while a window is busy, a click and Home come together. The library has no public way to tell it so.
           */
          keydown(view) {
            const { input } = view as unknown as { readonly input?: object };
            if (input) Object.assign(input, { lastFocus: 0 });
            return false;
          },
          /**
           * What a panel has put into the text moves the library's caret, but not the browser's: a click right behind it would change
           * neither, and the next letter stand before it.
           */
          mousedown(view) {
            if (!view.hasFocus()) view.focus();
            return false;
          },
        },
      },
    }),
  ],
});
