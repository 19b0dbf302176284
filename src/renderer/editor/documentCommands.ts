import type { Editor, JSONContent } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { NodeSelection, Selection, type EditorState, type Transaction } from "@tiptap/pm/state";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import type { Place } from "@/renderer/editor/shared/HeldPlaces";

type Chain = ReturnType<Editor["chain"]>;

/**
 * Changes the text from a menu, a panel or a button, and gives it the keyboard before: the library does that only with the next
 * frame, and what is typed until then is lost or stands elsewhere.
 */
export function changeText(editor: Editor): Chain {
  editor.view.focus();
  return editor.chain().scrollIntoView();
}

const emptyLine = ({ doc }: Transaction): Node => doc.type.schema.node("paragraph");

/** Below a table or a picture at the end nobody could go on writing. */
export function keepLastLine(change: Transaction): void {
  const last = change.doc.lastChild;
  if (last?.isLeaf || last?.type.name === "table") change.insert(change.doc.content.size, emptyLine(change));
}

/** The next letter would take the place of a picture that is selected, or of a line below it. */
export function leavePicture(change: Transaction): void {
  if (!(change.selection instanceof NodeSelection)) return;
  const { to, $to } = change.selection;
  if (!$to.nodeAfter || $to.nodeAfter.isLeaf) change.insert(to, emptyLine(change));
  change.setSelection(Selection.near(change.doc.resolve(to)));
}

const then = (chain: Chain, ...steps: ReadonlyArray<(change: Transaction) => void>): Chain =>
  chain.command(({ tr }) => {
    for (const step of steps) step(tr);
    return true;
  });

/** The caret goes behind it. */
export const insertContent = (chain: Chain, { from, to }: Place, content: JSONContent | JSONContent[]): boolean =>
  then(chain.insertContentAt({ from, to }, content), keepLastLine, leavePicture).run();

/** While the member writes elsewhere. */
export const insertBeside = (editor: Editor, { from, to }: Place, content: JSONContent[]): boolean =>
  then(editor.chain().insertContentAt({ from, to }, content, { updateSelection: false }), keepLastLine).run();

const insertHere = (editor: Editor, content: JSONContent): boolean =>
  insertContent(changeText(editor), editor.state.selection, content);

/** Puts something where the text is written. */
export const insertions = {
  table: (editor: Editor, rows: number, cols: number): boolean =>
    then(changeText(editor).insertTable({ rows, cols, withHeaderRow: false }), keepLastLine).run(),
  codeBlock: (editor: Editor): boolean => insertHere(editor, { type: "codeBlock" }),
  divider: (editor: Editor): boolean => insertHere(editor, { type: "horizontalRule" }),
  pageBreak: (editor: Editor): boolean => !isInTable(editor) && insertHere(editor, { type: "pageBreak" }),
  file: (editor: Editor, info: FileFieldInfo): boolean => insertHere(editor, { type: "fileField", attrs: info }),
};

/** Of what is dropped there. Dropped onto a picture it stands below, and doesn't replace it. */
export function placeAt({ doc }: EditorState, { pos, inside }: Readonly<Record<"pos" | "inside", number>>): Place {
  const onto = inside < 0 ? undefined : doc.nodeAt(inside);
  const near = Selection.near(doc.resolve(pos));
  const besideLeaf = near instanceof NodeSelection && pos > near.from ? near.to : near.from;
  const at = onto?.isLeaf && onto.isBlock ? inside + onto.nodeSize : besideLeaf;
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
