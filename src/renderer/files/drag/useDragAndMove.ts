import { onScopeDispose, shallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { wereTakenSince } from "@/renderer/files/drag/takenFiles";
import { useAnnouncedFiles } from "@/renderer/files/drag/useAnnouncedFiles";
import { useDragPoint, type DragPoint } from "@/renderer/components/useDragPoint";
import { isDir, isOnline, isUpToDate } from "@/renderer/items/fileItemRules";
import type { FileListHandle } from "@/renderer/files/list/FileListProps";
import { ownDragType } from "@/renderer/files/operations/useDropZone";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesPage } from "@/renderer/files/filesPage";
import { muteNextClick } from "@/renderer/files/selection/muteNextClick";
import { useFileHub } from "@/renderer/files/folder/useFileHub";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** The last drag, for the page that explains moving. */
const storageKey = "Feat_Announce-moveFileIds";
const takingMs = 300;

/** Drags the chosen files: onto a folder, which takes them in, or out of the window. */
export function useDragAndMove(
  { view, selection, actions, commands }: FilesPage,
  list: () => FileListHandle | null,
  pictureElement: () => HTMLElement | null,
) {
  const { Logic } = usePlatform();
  const store = useStore();
  const { reportOperation } = useFileReports();
  const messages = useMessages();
  const fileHub = useFileHub();
  const { announce, findAnnounced } = useAnnouncedFiles();
  const logger = new Logger("useDragAndMove");

  /** The folder that would take what is dragged, by its row. */
  const dropTargetId = shallowRef<number>();
  /** What the pointer takes along. It is drawn at the press: when the drag begins it has to be there. */
  const picture = shallowRef<{ readonly file: UIFileItem; readonly count: number }>();
  /** The drag itself names only the whole row. */
  let isOnText = false;

  const setStatus = (status: "normal" | "drag"): void => store.commit("folder_updateFileListStatus", { status });
  const mayMove = (): boolean =>
    view.getDataSource().allowOperationsInCurDirectory.includes(OperationCodes.kOperation_SpaceObjMove);
  const carriesOwnFiles = ({ dataTransfer }: DragEvent): boolean =>
    [...(dataTransfer?.types ?? [])].some((type) => type.toLowerCase() === ownDragType);

  const drags = useDragPoint((point) => (dropTargetId.value = folderAt(point)?.fileItemId));
  const fileAt = (point: DragPoint): UIFileItem | undefined => list()?.fileAt({ target: drags.elementAt(point) });
  function leave(): void {
    drags.note();
    dropTargetId.value = undefined;
  }
  let drag = new AbortController();
  function end(): void {
    drag.abort();
    leave();
    commands.setDragFromInside(false);
    if (store.state.folder.fileListStatus === "drag") setStatus("normal");
  }
  onScopeDispose(end);

  function mousedown(event: MouseEvent): void {
    const file = list()?.fileAt(event);
    commands.setDragFromInside(false); // the end of the last one may have been out of hearing
    if (!file || event.button !== 0) return;
    isOnText = (event.target as Element).closest(".is-emit-drag") !== null || list()?.getSrcollAreaData().isGrid === true;
    picture.value = { file, count: selection.checkFileIsSelected(file) ? selection.getSelectedFileIds().length : 1 };
  }

  function dragstart(event: DragEvent): void {
    const file = list()?.fileAt(event);
    if (!file || !event.dataTransfer) return;
    // Beside the texts of a row a frame begins.
    const isMeant = store.state.folder.fileListStatus === "normal" && (isOnText || selection.checkFileIsSelected(file));
    if (!isMeant) return event.preventDefault();
    if (!selection.checkFileIsSelected(file)) selection.selectSingleFile(file);
    const files = selection.getSelectedFileList().filter(({ id }) => id !== "");
    if (files.length === 0) return event.preventDefault(); // the server has not got them yet

    const ids = files.map(({ id }) => id);
    const payload = JSON.stringify(ids);
    setStatus("drag");
    commands.setDragFromInside(true);
    localStorage.setItem(storageKey, payload);
    event.dataTransfer.setData(ownDragType, payload);
    event.dataTransfer.effectAllowed = "move";
    watchForEnd(event.target as HTMLElement, files);
    if (window.desktop.facts.isDragNative && files.every((one) => !isOnline(one) && isUpToDate(one))) {
      event.preventDefault();
      Logic.startDrag(ids);
    } else event.dataTransfer.setDragImage(pictureElement() ?? (event.target as HTMLElement), 0, 0);
    announce(files);
  }

  /** Other programs take only what is on this machine. Other windows of ours take all, and say so a moment later. */
  async function tellMissing(
    { clientX: x, clientY: y }: DragEvent,
    files: readonly UIFileItem[],
    begunMs: number,
  ): Promise<void> {
    const isInWindow = x >= 0 && y >= 0 && x < innerWidth && y < innerHeight; // the drop's effect may be one from inside
    if (isInWindow || !files.some((file) => !isOnline(file) && !isUpToDate(file))) return;
    await new Promise((resolve) => setTimeout(resolve, takingMs));
    if (!wereTakenSince(begunMs)) messages.toast({ type: "error", message: "文件尚未下载到本机，请先下载" });
  }

  /** The row may be gone from the page by then, and of a drag that the shell carries on only the button is heard. */
  function watchForEnd(row: HTMLElement, files: readonly UIFileItem[]): void {
    drag = new AbortController();
    const { signal } = drag;
    const begunMs = Date.now();
    const endAndTell = (event: DragEvent): void => {
      end();
      void tellMissing(event, files, begunMs);
    };
    row.addEventListener("dragend", endAndTell, { signal });
    const release = (): void => {
      muteNextClick();
      end();
    };
    window.addEventListener("pointerup", release, { signal });
    window.addEventListener("pointermove", ({ buttons }) => buttons === 0 && end(), { signal });
  }

  /** Also one that is chosen with the files: the others go into it. Back where it was taken, a drag means nothing. */
  function folderAt(point: DragPoint): UIFileItem | undefined {
    const file = fileAt(point);
    const isTaken = commands.isDragFromInside() && file?.fileItemId === picture.value?.file.fileItemId;
    return file && isDir(file) && !isTaken ? file : undefined;
  }

  function dragover(event: DragEvent): void {
    if (!carriesOwnFiles(event) || !mayMove() || store.state.folder.spaceListDragStatus) return;
    event.preventDefault();
    event.stopPropagation();
    const target = folderAt(event);
    dropTargetId.value = target?.fileItemId;
    drags.note(event);
    if (event.dataTransfer) event.dataTransfer.dropEffect = target ? "move" : "none";
  }

  function dragleave({ currentTarget, relatedTarget }: DragEvent): void {
    const isInside = relatedTarget instanceof Node && (currentTarget as Node).contains(relatedTarget);
    if (!isInside) leave();
  }

  function drop(event: DragEvent): void {
    if (!carriesOwnFiles(event) || !mayMove()) return;
    event.preventDefault();
    event.stopPropagation();
    const target = fileAt(event);
    const files = findAnnounced(event.dataTransfer);
    end();
    if (!target || files.length === 0) return;
    moveInto(target, files).catch((error: unknown) => logger.error("handleMovedrop err:", error));
  }

  async function moveInto(target: UIFileItem, dragged: readonly UIFileItem[]): Promise<void> {
    const files = dragged.filter(({ id, parentId }) => id !== target.id && parentId !== target.id);
    if (isDir(target) && !(await fileHub.mayMove(files))) return;
    reportOperation("move/drag");
    if (!isDir(target) || files.length === 0) return;
    await actions.pasteOrMoveFile({ id: files.map(({ id }) => id), file: files, dest_id: target.id, spaceId: target.topId });
  }

  return { dropTargetId, picture, mayMove, mousedown, events: { dragstart, dragenter: dragover, dragover, dragleave, drop } };
}
