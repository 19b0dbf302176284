/*
 * Opens one of two dialogs about a file's rights and sees to it that the window has no more than
 * one of them open. `opened` is shared by all who use the module and bars a second dialog; `own`
 * belongs to a single caller, so the close function, which also runs when that caller's scope
 * ends, leaves a dialog that someone else opened alone. Both are emptied once the dialog has
 * closed.
 */
import { defineAsyncComponent, onScopeDispose, type Component } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { Opened } from "@/renderer/components/overlay/stage";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import { isDirType, isFileType, isNewDocType } from "@/renderer/items/entryTypes";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const FileAuthDialog = defineAsyncComponent(() => import("@/renderer/permissions/fileAuth/FileAuthDialog.vue"));
const FileShareDialog = defineAsyncComponent(() => import("@/renderer/permissions/fileAuth/FileShareDialog.vue"));

type Place = "spaceFileList" | "preview";

/** Of this window: there is one such dialog at a time, whoever asks for it. */
let opened: Opened | undefined;

/** Shows who may open a file. */
export function useFileAuthDialog() {
  const { Api, Logic } = usePlatform();
  const { openDialog } = useDialogs();
  const store = useStore();
  let own: Opened | undefined;
  const closeFileAuthDialog = (): void => own?.close();
  onScopeDispose(closeFileAuthDialog);

  function show(component: Component, file: UIFileItem, from: Place): void {
    // Folders count as normal files too, so `isNormalFile` is false only when both type checks
    // fail.
    const isDir = isDirType(file.type);
    own = opened = openDialog(component, {
      docId: file.doc_id,
      fileId: file.id,
      fileInfo: file,
      isNormalFile: isDir || isFileType(file.type),
      isDir,
      spaceInfo: store.state.folder.spaceList.find(({ id }) => id === store.state.folder.curSpaceId),
      from,
    });
    // Without this reset the guards on `opened` would turn down every later dialog of the window.
    void own.closed.then(() => (own = opened = undefined));
  }

  /** Lets the member choose who gets a right of their own. */
  function createShareContact(file: UIFileItem): void {
    if (!opened) show(FileShareDialog, file, "spaceFileList");
  }

  function showFileAuthDialog(file: UIFileItem, from: Place = "spaceFileList"): void {
    // Returns before the reports below, so a request that shows nothing is not reported.
    if (opened) return;
    show(FileAuthDialog, file, from);

    const CropID = Logic.getCorpInfo().corpid;
    void Api.oss({ itemname: "file_operate_access_control", CropID }, { biz: "file" });
    if (isNewDocType(file.type))
      void Api.oss({ itemname: "lettrio_auth_setting_drive", CropID, DocID: file.doc_id }, { biz: "lettrio" });
  }

  return { showFileAuthDialog, createShareContact, closeFileAuthDialog };
}
