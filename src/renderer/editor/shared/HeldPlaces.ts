import { Extension, type Editor } from "@tiptap/core";
import { Plugin, PluginKey, type EditorState } from "@tiptap/pm/state";

/** A part of the text that something takes the place of. */
export type Place = Readonly<Record<"from" | "to", number>>;
type Places = ReadonlyMap<symbol, Place>;
const key = new PluginKey<Places>("heldPlaces");

/** Where things will stand that were dropped, pasted or chosen, and are still being read. Another text that is opened has none. */
export const HeldPlaces = Extension.create({
  name: "heldPlaces",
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

export const countHeldPlaces = (state: EditorState): number => key.getState(state)?.size ?? 0;

export type HeldPlace = {
  /** Nothing when its text is no longer on view. */
  readonly now: () => Place | undefined;
  readonly release: () => void;
};

/** Follows the place through all that is written meanwhile. */
export function holdPlace(editor: Editor, { from, to }: Place = editor.state.selection): HeldPlace {
  const id = Symbol("place");
  const note = (place?: Place): void => {
    if (!editor.isDestroyed) editor.view.dispatch(editor.state.tr.setMeta(key, [id, place]));
  };
  note({ from, to });
  return {
    now: () => (editor.isDestroyed ? undefined : key.getState(editor.state)?.get(id)),
    release: () => note(),
  };
}
