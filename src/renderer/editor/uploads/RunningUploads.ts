import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

/** What goes up for a place in the text, by the place's `uploadId`. */
export type Upload = {
  /** From 0 to 1. */
  progress: number;
  hasFailed: boolean;
  /** What the place shows from now on. */
  attributes?: Readonly<Record<string, string>>;
};

const key = new PluginKey("runningUploads");

/** Has the text show how far its uploads are. */
export const showUploads = (change: Transaction): Transaction => change.setMeta(key, true);

export function forEachUpload(document: Node, act: (uploadId: string, position: number, node: Node) => void): void {
  document.descendants((node, position) => {
    const { uploadId } = node.attrs as { readonly uploadId?: string };
    if (uploadId) act(uploadId, position, node);
  });
}

export const RunningUploads = Extension.create<{ readonly uploads: ReadonlyMap<string, Upload> }>({
  name: "runningUploads",
  addOptions: () => ({ uploads: new Map() }),
  addProseMirrorPlugins() {
    const { uploads } = this.options;
    return [
      new Plugin({
        key,
        // Also for a place that comes back by Ctrl+Z after its upload has ended. The undo list knows nothing of it: else
        // Ctrl+Z would bring the ring back.
        appendTransaction(changes, _old, { doc, tr }) {
          const isPasted = changes.some((change) => change.getMeta("uiEvent"));
          if (uploads.size === 0 && !isPasted) return undefined;
          if (!changes.some((change) => change.docChanged || change.getMeta(key))) return undefined;
          const strange: number[] = [];
          forEachUpload(doc, (id, position) => {
            if (!uploads.has(id)) strange.unshift(position); // copied in another window, which alone hears of its end
            const { attributes } = uploads.get(id) ?? {};
            if (attributes)
              for (const [name, value] of Object.entries({ ...attributes, uploadId: "" }))
                tr.setNodeAttribute(position, name, value);
          });
          for (const position of strange) tr.delete(position, position + 1);
          return tr.docChanged ? tr.setMeta("addToHistory", false) : undefined;
        },
        props: {
          decorations({ doc }) {
            if (uploads.size === 0) return undefined;
            const rings: Decoration[] = [];
            forEachUpload(doc, (id, position, { nodeSize }) => {
              const { progress = 0, hasFailed } = uploads.get(id) ?? {};
              const look = { class: hasFailed ? "has-failed" : "is-going-up", style: `--nb_share: ${progress}` };
              rings.push(Decoration.node(position, position + nodeSize, look));
            });
            return DecorationSet.create(doc, rings);
          },
        },
      }),
    ];
  },
});
