import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { EditorState } from "@tiptap/pm/state";

/** Another text. The library's own way would leave the old one in the undo list, where Ctrl+Z brings it back. */
export function replaceDocument({ view, state }: Editor, doc: Node): void {
  view.updateState(EditorState.create({ doc, plugins: state.plugins }));
}
