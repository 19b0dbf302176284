import type { Editor } from "@tiptap/core";
import { Selection } from "@tiptap/pm/state";
import type { EditorProps } from "@tiptap/pm/view";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { insertContent } from "@/renderer/editor/documentCommands";
import type { useUploads } from "@/renderer/editor/uploads/useUploads";
import { useFileFieldInfos } from "@/renderer/editor/useDriveFiles";
import { useAnnouncedFiles } from "@/renderer/files/drag/useAnnouncedFiles";

const isPicture = ({ type }: File): boolean => type.startsWith("image/");

/** What is dropped into a text or pasted, as far as it is more than text. */
export function useIncoming(
  editor: () => Editor | undefined,
  { addFiles, addPictures }: Pick<ReturnType<typeof useUploads>, "addFiles" | "addPictures">,
): Pick<EditorProps, "handleDrop" | "handlePaste"> {
  const describeFiles = useFileFieldInfos();
  const { toast } = useMessages();
  const { findAnnounced } = useAnnouncedFiles();

  async function addDriveFiles(files: readonly UIFileItem[]): Promise<void> {
    const fields = (await describeFiles(files)).map((attrs) => ({ type: "fileField", attrs }));
    const writing = editor();
    if (writing && !writing.isDestroyed) insertContent(writing, fields);
  }

  function addLocalFiles(files: readonly File[]): void {
    if (files.every(isPicture)) addPictures(files);
    else addFiles(files);
  }

  return {
    handleDrop(view, event, _slice, isMoved) {
      const { dataTransfer } = event;
      if (isMoved || !dataTransfer) return false;
      const dragged = findAnnounced(dataTransfer);
      const files = [...dataTransfer.files];
      if (dragged.length === 0 && files.length === 0) return false;

      const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
      if (place) view.dispatch(view.state.tr.setSelection(Selection.near(view.state.doc.resolve(place.pos))));
      // Those of the drive may lie on this machine, too, and then bring their paths.
      if (dragged.length > 0) void addDriveFiles(dragged);
      else if ([...dataTransfer.items].some((item) => item.webkitGetAsEntry()?.isDirectory))
        toast({ message: "暂不支持上传文件夹" });
      else addLocalFiles(files);
      return true;
    },
    handlePaste(_view, { clipboardData }) {
      const files = [...(clipboardData?.files ?? [])];
      // Tables and texts of other programs often come with a picture of themselves.
      const html = new DOMParser().parseFromString(clipboardData?.getData("text/html") ?? "", "text/html");
      if (files.length === 0 || html.body.textContent.trim() !== "") return false;
      addLocalFiles(files);
      return true;
    },
  };
}
