/*
 * Binds shortcuts of the text editor to list, page break and link commands. The link dialog is
 * opened through an option, so whoever sets up the editor supplies it.
 */
import { Extension } from "@tiptap/core";
import { insertions } from "@/renderer/editor/documentCommands";

/** Keys that the library has taken for something else: these come first. */
export const DocumentKeys = Extension.create<{ readonly openLinkDialog: () => void }>({
  name: "documentKeys",
  priority: 1000,
  addOptions: () => ({ openLinkDialog: () => {} }),
  addKeyboardShortcuts() {
    const { editor, options } = this;
    return {
      "Mod-Shift-i": () => editor.commands.toggleBulletList(),
      "Mod-Shift-u": () => editor.commands.toggleOrderedList(),
      "Mod-Enter": () => insertions.pageBreak(editor),
      "Mod-k"() {
        options.openLinkDialog();
        // Tells the editor that the key is dealt with, so the browser's own action for it doesn't
        // run.
        return true;
      },
    };
  },
});
