import type { Editor, JSONContent } from "@tiptap/core";
import { EditorState, Selection } from "@tiptap/pm/state";

/**
 * Puts another document into the editor, the caret at its end. The undo list begins anew: with the library's own way Ctrl+Z
 * brings back the text of another place. Throws, and changes nothing, when the document has elements or values that the editor
 * doesn't know.
 */
export function openDocument(editor: Editor, content: JSONContent): void {
  const doc = editor.schema.nodeFromJSON(content);
  doc.check();
  editor.view.updateState(EditorState.create({ doc, selection: Selection.atEnd(doc), plugins: editor.state.plugins }));
}
