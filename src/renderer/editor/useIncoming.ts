import type { Editor } from "@tiptap/core";
import { Selection } from "@tiptap/pm/state";
import type { EditorProps } from "@tiptap/pm/view";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { insertContent } from "@/renderer/editor/documentCommands";
import type { useUploads } from "@/renderer/editor/uploads/useUploads";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import { useCopiedFiles } from "@/renderer/editor/useCopiedFiles";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileFieldInfos } from "@/renderer/editor/useDriveFiles";
import { useAnnouncedFiles } from "@/renderer/files/drag/useAnnouncedFiles";

const isPicture = ({ type }: File): boolean => type.startsWith("image/");

const hasFolder = ({ items }: DataTransfer): boolean => [...items].some((item) => item.webkitGetAsEntry()?.isDirectory);

/** What is dropped into a text or pasted, as far as it is more than text. */
export function useIncoming(
  editor: () => Editor | undefined,
  {
    addFiles,
    addPictures,
    awaitArrival,
  }: Pick<ReturnType<typeof useUploads>, "addFiles" | "addPictures"> & {
    /** The text is not saved before it has ended. */
    readonly awaitArrival: (bringing: Promise<void>) => Promise<void>;
  },
): Required<Pick<EditorProps, "handleDrop" | "handlePaste" | "transformPastedHTML">> {
  const describeFiles = useFileFieldInfos();
  const { toast } = useMessages();
  const tellFailure = useFailureNote();
  const readCopiedFiles = useCopiedFiles();
  const { Logic } = usePlatform();
  const { findAnnounced } = useAnnouncedFiles();

  async function addDriveFiles(reading: Promise<readonly FileFieldInfo[]>): Promise<void> {
    try {
      const fields = (await reading).map((attrs) => ({ type: "fileField", attrs }));
      const writing = editor();
      if (writing && !writing.isDestroyed && fields.length > 0) insertContent(writing, fields);
    } catch (error) {
      tellFailure(error);
    }
  }

  async function addLocalFiles(files: readonly File[], bringsFolder: boolean): Promise<void> {
    if (bringsFolder) toast({ type: "none", message: "暂不支持上传文件夹" });
    else if (files.every(isPicture)) await addPictures(files);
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
      void awaitArrival(
        dragged.length > 0 ? addDriveFiles(describeFiles(dragged)) : addLocalFiles(files, hasFolder(dataTransfer)),
      );
      return true;
    },
    /** Posts have pictures of emoji, which stand for signs like "[微笑]". */
    transformPastedHTML: (html) => html.replaceAll(/<span data-atom="image"[^>]*data-character="([^"]*)".*?<\/span>/g, "$1"),
    handlePaste(view, { clipboardData }) {
      const html = clipboardData?.getData("text/html") ?? "";
      if (!clipboardData || html.includes("data-pm-slice")) return false; // of an editor of ours
      // Tables and texts of other programs often come with a picture of themselves.
      const { textContent } = new DOMParser().parseFromString(html, "text/html").body;
      if ((textContent || clipboardData.getData("text/plain")).trim() !== "") return false;
      // Only now can they be read.
      const files = [...clipboardData.files];
      const bringsFolder = hasFolder(clipboardData);
      const takeCopied = async (): Promise<void> => {
        const copied = await Logic.getClipborad()
          .read()
          .catch((error: unknown) => {
            if (files.length === 0) tellFailure(error); // else what the browser has told is left
          });
        if (copied?.card) await addDriveFiles(readCopiedFiles(copied.card));
        else if (files.length > 0) {
          // A message brings its pictures as files, and beside files the browser tells of no text.
          if (copied?.isOfHalyx && !view.isDestroyed) view.pasteHTML(copied.html);
          await addLocalFiles(files, bringsFolder);
        }
      };
      void awaitArrival(takeCopied());
      return true;
    },
  };
}
