import type { Editor, JSONContent } from "@tiptap/core";
import { NodeSelection, Selection, type EditorState } from "@tiptap/pm/state";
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

/** A part of the text that something takes the place of. */
export type Place = Readonly<Record<"from" | "to", number>>;

/** The caret goes behind it. */
export const insertContent = (chain: Chain, { from, to }: Place, content: JSONContent | JSONContent[]): boolean =>
  keepLastLine(chain.insertContentAt({ from, to }, content))
    .command(({ tr, state }) => {
      if (!(tr.selection instanceof NodeSelection)) return true;
      // The next letter would take the place of a picture that is selected, or of a line below it.
      const { to, $to } = tr.selection;
      if (!$to.nodeAfter || $to.nodeAfter.isLeaf) tr.insert(to, state.schema.node("paragraph"));
      tr.setSelection(Selection.near(tr.doc.resolve(to)));
      return true;
    })
    .run();

/** While the member writes elsewhere. */
export const insertBeside = (editor: Editor, { from, to }: Place, content: JSONContent[]): boolean =>
  keepLastLine(editor.chain().insertContentAt({ from, to }, content, { updateSelection: false })).run();

const insertHere = (editor: Editor, content: JSONContent): boolean =>
  insertContent(changeText(editor), editor.state.selection, content);

/** Puts something where the text is written. */
export const insertions = {
  table: (editor: Editor, rows: number, cols: number): boolean =>
    keepLastLine(changeText(editor).insertTable({ rows, cols, withHeaderRow: false })).run(),
  codeBlock: (editor: Editor): boolean => insertHere(editor, { type: "codeBlock" }),
  divider: (editor: Editor): boolean => insertHere(editor, { type: "horizontalRule" }),
  pageBreak: (editor: Editor): boolean => !isInTable(editor) && insertHere(editor, { type: "pageBreak" }),
  file: (editor: Editor, info: FileFieldInfo): boolean => insertHere(editor, { type: "fileField", attrs: info }),
};

/** Of what is dropped there: beside a picture, which it would replace otherwise. */
export function placeAt({ doc }: EditorState, position: number): Place {
  const near = Selection.near(doc.resolve(position));
  const at = near instanceof NodeSelection && position > near.from ? near.to : near.from;
  return { from: at, to: at };
}

/** In the text there, or nearest to it. A picture is never selected: the next letter would replace it. */
export const setCaret = (editor: Editor, position: number): boolean =>
  changeText(editor)
    .command(({ tr }) => {
      const place = tr.doc.resolve(position);
      tr.setSelection(Selection.findFrom(place, 1, true) ?? Selection.findFrom(place, -1, true) ?? Selection.near(place));
      return true;
    })
    .run();

export const isInTable = (editor: Editor): boolean => editor.isActive("table");
