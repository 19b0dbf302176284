import type { Editor, JSONContent } from "@tiptap/core";
import { insertBeside, insertContent } from "@/renderer/editor/documentCommands";
import { holdPlace, type Place } from "@/renderer/editor/shared/HeldPlaces";

/** Puts it where it was brought to, unless another text is on view by now: then it isn't even made. */
export type Put = (make: () => JSONContent[]) => void;

/** Keeps a place until `bring` has ended. */
export async function awaitArrival(editor: Editor, bring: (put: Put) => Promise<void>, place: Place): Promise<void> {
  const held = holdPlace(editor, place);
  try {
    await bring((make) => {
      const at = held.now();
      if (!at) return;
      // Whoever is writing elsewhere by now goes on there.
      if (editor.state.selection.from !== at.from) insertBeside(editor, at, make());
      else insertContent(editor.chain().scrollIntoView(), at, make());
    });
  } finally {
    held.release();
  }
}
