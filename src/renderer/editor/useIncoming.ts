import type { Editor } from "@tiptap/core";
import { Slice } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import type { EditorProps, EditorView } from "@tiptap/pm/view";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { placeAt, setCaret } from "@/renderer/editor/documentCommands";
import type { Put } from "@/renderer/editor/uploads/awaitArrival";
import type { useUploads } from "@/renderer/editor/uploads/useUploads";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import type { Place } from "@/renderer/editor/shared/HeldPlaces";
import { leftOutNote, picturesIn } from "@/renderer/editor/shared/picturesIn";
import { useCopiedFiles } from "@/renderer/editor/useCopiedFiles";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileFieldInfos } from "@/renderer/editor/useDriveFiles";
import { useAnnouncedFiles } from "@/renderer/files/drag/useAnnouncedFiles";

const isPicture = ({ type }: File): boolean => type.startsWith("image/");

const hasFolder = ({ items }: DataTransfer): boolean => [...items].some((item) => item.webkitGetAsEntry()?.isDirectory);

/** An address that is pasted over a text makes a link of it. The library leaves that selected: the next letter would take its place. */
function leaveSelection(view: EditorView): void {
  const { selection, doc, tr } = view.state;
  if (selection instanceof TextSelection && !selection.empty)
    view.dispatch(tr.setSelection(TextSelection.create(doc, selection.to)));
}

/** What is dropped into a text or pasted, as far as it is more than text. */
export function useIncoming(
  editor: () => Editor | undefined,
  {
    addFiles,
    addPictures,
    awaitArrival,
  }: Pick<ReturnType<typeof useUploads>, "addFiles" | "addPictures"> & {
    /** The text is not saved before it has ended. */
    readonly awaitArrival: (bring: (put: Put) => Promise<void>, place?: Place) => Promise<void>;
  },
): Required<Pick<EditorProps, "handleDrop" | "handlePaste" | "transformPastedHTML">> {
  const describeFiles = useFileFieldInfos();
  const { toast } = useMessages();
  const tellFailure = useFailureNote();
  const readCopiedFiles = useCopiedFiles();
  const { Logic } = usePlatform();
  const { findAnnounced } = useAnnouncedFiles();

  async function addDriveFiles(reading: Promise<readonly FileFieldInfo[]>, put: Put): Promise<void> {
    try {
      const fields = (await reading).map((attrs) => ({ type: "fileField", attrs }));
      if (fields.length > 0) put(() => fields);
    } catch (error) {
      tellFailure(error);
    }
  }

  async function addLocalFiles(files: readonly File[], bringsFolder: boolean, put: Put): Promise<void> {
    if (bringsFolder) toast({ type: "none", message: "暂不支持上传文件夹" });
    else if (files.every(isPicture)) await addPictures(files, put);
    else addFiles(files, put);
  }

  function tellLeftOut(html: string, taken: Slice): void {
    let count = 0;
    taken.content.descendants(({ type }) => {
      if (type.name === "image") count++;
    });
    if (picturesIn(html).length > count) toast(leftOutNote);
  }

  return {
    handleDrop(view, event, slice, isMoved) {
      const { dataTransfer } = event;
      if (isMoved || !dataTransfer) return false;
      const dragged = findAnnounced(dataTransfer);
      const files = [...dataTransfer.files];
      if (dragged.length === 0 && files.length === 0) {
        tellLeftOut(dataTransfer.getData("text/html"), slice);
        return false;
      }

      const at = view.posAtCoords({ left: event.clientX, top: event.clientY });
      const writing = editor();
      if (at && writing) setCaret(writing, at.pos);
      const bringsFolder = hasFolder(dataTransfer);
      // Those of the drive may lie on this machine, too, and then bring their paths.
      void awaitArrival(
        (put) => (dragged.length > 0 ? addDriveFiles(describeFiles(dragged), put) : addLocalFiles(files, bringsFolder, put)),
        at ? placeAt(view.state, at) : undefined,
      );
      return true;
    },
    /** Posts have pictures of emoji, which stand for signs like "[微笑]". */
    transformPastedHTML: (html) => html.replaceAll(/<span data-atom="image"[^>]*data-character="([^"]*)".*?<\/span>/g, "$1"),
    handlePaste(view, { clipboardData }, slice) {
      if (!clipboardData) return false;
      const html = clipboardData.getData("text/html");
      // Tables and texts of other programs often come with a picture of themselves.
      const { textContent } = new DOMParser().parseFromString(html, "text/html").body;
      const isOurs = html.includes("data-pm-slice"); // of an editor
      if (isOurs || (textContent || clipboardData.getData("text/plain")).trim() !== "") {
        tellLeftOut(html, slice);
        queueMicrotask(() => view.isDestroyed || leaveSelection(view)); // once the library has pasted it
        return false;
      }
      // Only now can they be read.
      const files = [...clipboardData.files];
      const bringsFolder = hasFolder(clipboardData);
      const takeCopied = async (put: Put): Promise<void> => {
        const copied = await Logic.getClipborad()
          .read()
          .catch((error: unknown) => {
            if (files.length === 0) tellFailure(error); // else what the browser has told is left
          });
        if (copied?.card) await addDriveFiles(readCopiedFiles(copied.card), put);
        else if (copied?.isOfHalyx && files.length > 0 && !view.isDestroyed) {
          // A message brings its pictures as files, and beside files the browser tells of no text. They stand below it.
          view.pasteHTML(copied.html);
          await awaitArrival((putBelow) => addLocalFiles(files, bringsFolder, putBelow));
        } else if (files.length > 0) await addLocalFiles(files, bringsFolder, put);
        else tellLeftOut(html, Slice.empty);
      };
      void awaitArrival(takeCopied);
      return true;
    },
  };
}
