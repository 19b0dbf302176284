/*
 * Answers a page's wish for files with the shell's own dialog: the field's node is asked for its
 * `accept` list, that becomes the filters, and the chosen paths are put into the same node.
 */
import type { Target } from "@/desktop/chromium/devTools";
import type { FileFilter, OpenDialogOptions } from "@/desktop/types";

type Choose = (options: OpenDialogOptions) => Promise<readonly string[] | undefined>;

const pictures: Readonly<Record<string, readonly string[]>> = {
  "image/*": ["png", "jpg", "jpeg", "gif", "webp", "bmp", "svg"],
  "image/png": ["png"],
  "image/jpeg": ["jpg", "jpeg"],
};

/** Of a field that takes pictures alone. */
function filtersOf(accepted: string): readonly FileFilter[] {
  const extensions = accepted.split(",").map((kind) => pictures[kind.trim()]);
  // One kind without an entry drops the filter altogether: "image/png, image/jpeg" gives png, jpg
  // and jpeg, but "image/png, text/plain" gives no filter, so that text files stay within reach.
  return extensions.every((some) => some !== undefined) ? [{ name: "图片", extensions: extensions.flat() }] : [];
}

/** The browser's own chooser speaks the system's language, and knows none of the program's places. */
export function answerFileChooser(page: Target, choose: Choose, reportFault: (error: unknown) => void): void {
  page.on("Page.fileChooserOpened", ({ mode, backendNodeId }) => {
    const answer = async (): Promise<void> => {
      const { node } = await page.send("DOM.describeNode", { backendNodeId });
      const attributes = node.attributes ?? []; // names and values in turn
      const accepted = attributes.includes("accept") ? attributes[attributes.indexOf("accept") + 1] : undefined;
      const filters = filtersOf(accepted ?? "");
      const files = await choose({
        title: "选择文件",
        files: true,
        folders: false,
        multiple: mode === "selectMultiple",
        filters,
      });
      // A cancelled dialog or an empty choice leaves the field as it was.
      if (files && files.length > 0) await page.send("DOM.setFileInputFiles", { files: [...files], backendNodeId });
    };
    // Nobody awaits the event's handler, so a failure on the way has to be reported from here.
    if (!page.isCrashed()) answer().catch(reportFault);
  });
}
