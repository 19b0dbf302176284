import type { Editor, JSONContent } from "@tiptap/core";
import { NodeSelection, Selection } from "@tiptap/pm/state";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";

type Chain = ReturnType<Editor["chain"]>;

/**
 * Changes the text from a menu, a panel or a button, and gives it the keyboard before: the library does that only with the next
 * frame, and what is typed until then is lost or stands elsewhere.
 */
export function changeText(editor: Editor): Chain {
  editor.view.focus();
  return editor.chain().scrollIntoView();
}

/** Below a table or a picture at the end nobody could go on writing. */
const keepLastLine = (chain: Chain): Chain =>
  chain.command(({ tr, state }) => {
    const last = tr.doc.lastChild;
    if (last?.isLeaf || last?.type.name === "table") tr.insert(tr.doc.content.size, state.schema.node("paragraph"));
    return true;
  });

export const insertContent = (editor: Editor, content: JSONContent | JSONContent[]): boolean =>
  keepLastLine(changeText(editor).insertContent(content))
    .command(({ tr, state }) => {
      if (!(tr.selection instanceof NodeSelection)) return true;
      // The next letter would take the place of a picture that is selected, or of a line below it.
      const { to, $to } = tr.selection;
      if (!$to.nodeAfter || $to.nodeAfter.isLeaf) tr.insert(to, state.schema.node("paragraph"));
      tr.setSelection(Selection.near(tr.doc.resolve(to)));
      return true;
    })
    .run();

/** Puts something where the text is written. */
export const insertions = {
  table: (editor: Editor, rows: number, cols: number): boolean =>
    keepLastLine(changeText(editor).insertTable({ rows, cols, withHeaderRow: false })).run(),
  codeBlock: (editor: Editor): boolean => insertContent(editor, { type: "codeBlock" }),
  divider: (editor: Editor): boolean => insertContent(editor, { type: "horizontalRule" }),
  pageBreak: (editor: Editor): boolean => !isInTable(editor) && insertContent(editor, { type: "pageBreak" }),
  file: (editor: Editor, info: FileFieldInfo): boolean => insertContent(editor, { type: "fileField", attrs: info }),
};

/** In the text there, or nearest to it; without a place at the end. A picture is never selected: the next letter would replace it. */
export const setCaret = (editor: Editor, position?: number): boolean =>
  changeText(editor)
    .command(({ tr }) => {
      const place = tr.doc.resolve(position ?? tr.doc.content.size);
      tr.setSelection(Selection.findFrom(place, 1, true) ?? Selection.findFrom(place, -1, true) ?? Selection.near(place));
      return true;
    })
    .run();

export const isInTable = (editor: Editor): boolean => editor.isActive("table");
