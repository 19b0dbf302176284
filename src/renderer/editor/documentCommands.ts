import type { Editor, JSONContent } from "@tiptap/core";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";

type Chain = ReturnType<Editor["chain"]>;

/** Below a table or a picture at the end nobody could go on writing. */
const keepLastLine = (chain: Chain): Chain =>
  chain.command(({ tr, state }) => {
    const last = tr.doc.lastChild;
    if (last?.isLeaf || last?.type.name === "table") tr.insert(tr.doc.content.size, state.schema.node("paragraph"));
    return true;
  });

const insertBlock = (editor: Editor, block: JSONContent): boolean =>
  keepLastLine(editor.chain().focus().insertContent(block)).run();

/** Puts something where the text is written. */
export const insertions = {
  table: (editor: Editor, rows: number, cols: number): boolean =>
    keepLastLine(editor.chain().focus().insertTable({ rows, cols, withHeaderRow: false })).run(),
  codeBlock: (editor: Editor): boolean => insertBlock(editor, { type: "codeBlock" }),
  divider: (editor: Editor): boolean => insertBlock(editor, { type: "horizontalRule" }),
  pageBreak: (editor: Editor): boolean => !isInTable(editor) && insertBlock(editor, { type: "pageBreak" }),
  file: (editor: Editor, info: FileFieldInfo): boolean =>
    editor.chain().focus().insertContent({ type: "fileField", attrs: info }).run(),
};

export const isInTable = (editor: Editor): boolean => editor.isActive("table");
