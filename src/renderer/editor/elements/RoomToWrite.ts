import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { keepLastLine, leavePicture } from "@/renderer/editor/documentCommands";

/** After a table or picture was pasted or moved, the member can go on writing below it. */
export const RoomToWrite = Extension.create({
  name: "roomToWrite",
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(changes, _before, { tr }) {
        if (!changes.some((change) => change.docChanged && change.getMeta("uiEvent"))) return undefined;
        keepLastLine(tr);
        leavePicture(tr);
        return tr.docChanged || tr.selectionSet ? tr : undefined;
      },
    }),
  ],
});
