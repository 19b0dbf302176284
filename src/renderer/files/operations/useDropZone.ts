import { onScopeDispose, shallowRef } from "vue";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesFolder, FilesPage } from "@/renderer/files/filesPage";
import { useStore } from "@/renderer/platform/useStore";

/** Marks drags of the drive's own files, also those that come from another window. */
export const ownDragType = "nb_movefileids";

type DropHost = Pick<FilesPage, "view" | "actions" | "commands"> & { readonly folder: FilesFolder };

/** Files of this machine that are let go over the list go up into the folder on view. */
export function useDropZone({ view, folder, actions, commands }: DropHost) {
  const store = useStore();
  const messages = useMessages();
  const { reportOperation } = useFileReports();
  const isDragOver = shallowRef(false);

  const hide = (): void => void (isDragOver.value = false);
  const mayUpload = (): boolean =>
    view.getDataSource().allowOperationsInCurDirectory.includes(OperationCodes.kOperation_SpaceUploadObj);

  /** While a drag is under way, a page learns only the types. */
  function bringsFiles({ dataTransfer }: DragEvent): boolean {
    const types = [...(dataTransfer?.types ?? [])].map((type) => type.toLowerCase());
    return (
      types.includes("files") &&
      !types.includes(ownDragType) &&
      !commands.isDragFromInside() &&
      !store.state.folder.spaceListDragStatus
    );
  }

  function dragover(event: DragEvent): void {
    if (!bringsFiles(event)) return;
    event.preventDefault();
    // Also where nothing may go up: only a drop can be answered, and the browser keeps one of effect "none" to itself.
    if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
    isDragOver.value = mayUpload();
  }

  function dragleave({ currentTarget, relatedTarget }: DragEvent): void {
    const isInside = relatedTarget instanceof Node && (currentTarget as Node).contains(relatedTarget);
    if (!isInside) hide();
  }

  async function drop(event: DragEvent): Promise<void> {
    hide();
    if (!bringsFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    const files = [...(event.dataTransfer?.files ?? [])];
    if (!mayUpload()) return void messages.toast({ type: "error", message: "空间管理员已限制你不可上传文件" });
    const place = folder.getCommonParams(); // the folder on view may be another one by the time the paths are known
    const paths = (await window.desktop.filePaths(files)).filter((path) => path !== "");
    // A picture of a web page has none, and files that the browser can't read are not even listed.
    if (paths.length === 0 || paths.length < files.length)
      messages.toast({ type: "error", message: "有文件不在本机磁盘上，无法上传，请先保存到本机" });
    if (paths.length === 0) return;
    await actions.handleFileUpload(paths, place);
    reportOperation("upload/drag");
  }

  const leaveWindow = ({ clientX, clientY, relatedTarget }: DragEvent): void => {
    if (relatedTarget !== null || clientX > 0 || clientY > 0) return;
    hide();
    commands.setDragFromInside(false);
  };
  document.body.addEventListener("dragleave", leaveWindow);
  onScopeDispose(() => document.body.removeEventListener("dragleave", leaveWindow));

  return {
    isDragOver,
    events: { dragenter: dragover, dragover, dragleave, drop },
  };
}
