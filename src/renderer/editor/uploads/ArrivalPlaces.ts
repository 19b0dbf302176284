import { Extension, type Editor, type JSONContent } from "@tiptap/core";
import { Plugin, PluginKey, type EditorState } from "@tiptap/pm/state";
import { insertBeside, insertContent, type Place } from "@/renderer/editor/documentCommands";

type Places = ReadonlyMap<symbol, Place>;
const key = new PluginKey<Places>("arrivalPlaces");

/** Where things will stand that were dropped, pasted or chosen, and are still being read. Another text that is opened has none. */
export const ArrivalPlaces = Extension.create({
  name: "arrivalPlaces",
  addProseMirrorPlugins: () => [
    new Plugin<Places>({
      key,
      state: {
        init: () => new Map(),
        apply(change, before) {
          const places = new Map(before);
          if (change.docChanged)
            for (const [id, { from }] of before) {
              const at = change.mapping.map(from, -1); // what is typed there stands behind
              places.set(id, { from: at, to: at });
            }
          const [id, place] = (change.getMeta(key) ?? []) as readonly [symbol?, Place?];
          if (id && place) places.set(id, place);
          else if (id) places.delete(id);
          return places;
        },
      },
    }),
  ],
});

export const countArrivals = (state: EditorState): number => key.getState(state)?.size ?? 0;

/** Puts it where it was brought to, unless another text is on view by now: then it isn't even made. */
export type Put = (make: () => JSONContent[]) => void;

/** Keeps a place until `bring` has ended. */
export async function awaitArrival(editor: Editor, bring: (put: Put) => Promise<void>, place: Place): Promise<void> {
  const id = Symbol("arrival");
  const note = (...change: readonly [symbol, Place?]): void => {
    if (!editor.isDestroyed) editor.view.dispatch(editor.state.tr.setMeta(key, change));
  };
  note(id, { from: place.from, to: place.to });
  try {
    await bring((make) => {
      const at = editor.isDestroyed ? undefined : key.getState(editor.state)?.get(id);
      if (!at) return;
      // Whoever is writing elsewhere by now goes on there.
      if (editor.state.selection.from !== at.from) insertBeside(editor, at, make());
      else insertContent(editor.chain().scrollIntoView(), at, make());
    });
  } finally {
    note(id);
  }
}
