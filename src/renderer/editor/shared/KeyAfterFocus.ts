import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/**
 * For 200 ms after a focus the library takes a caret at the very start for the browser's doing, and puts it back. After a key it
 * is the member's: while a window is busy, a click and Home come together. The library has no public way to tell it so.
 */
export const KeyAfterFocus = Extension.create({
  name: "keyAfterFocus",
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          keydown(view) {
            const { input } = view as unknown as { readonly input?: object };
            if (input) Object.assign(input, { lastFocus: 0 });
            return false;
          },
        },
      },
    }),
  ],
});
