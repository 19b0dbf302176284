import { useRouter } from "vue-router";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import type { Surroundings } from "@/renderer/files/operations/usePreviewWindow";
import { useFilesOnView } from "@/renderer/files/useFilesOnView";
import { isAllLettrioDoc } from "@/renderer/items/fileItemRules";
import { useLettrioWindow } from "@/renderer/pages/lettrio/lettrioWindow";
import { useDocumentOperations } from "@/renderer/pages/lettrio/menu/useDocumentOperations";
import { usePlatform } from "@/renderer/platform/platform";

type DocumentsOnView = {
  readonly files: Pick<FolderView, "directory" | "changeRows"> & Partial<Pick<FolderView, "readAll" | "readAgain">>;
  readonly shown: () => readonly UIFileItem[];
  readonly surroundings: () => Surroundings;
  readonly refresh: () => Promise<void>;
};

/** All that members do with listed documents by mouse and keyboard. The page has their menu with the ref "contextMenu". */
export function useDocumentsOnView({ files, shown, surroundings, refresh }: DocumentsOnView) {
  const { Api, Logic } = usePlatform();
  const { spaces } = useLettrioWindow();
  const router = useRouter();

  /** Folders have no page here: the drive shows them. */
  const jumpInDrive = ({ topId, id = "" }: { readonly topId: string; readonly id?: string }): void =>
    void Logic.sendMessageToMainWindow("jumpToFilePosByOtherWindow", { topId, id, folderid: id } as { topId: string });

  function reportOpenLettrio(document: UIFileItem): void {
    const list = files.directory.value.topId === spaces.lettrioCreateSpace.value?.id ? "mine" : "recent";
    const kind = isAllLettrioDoc(document) ? "doc" : "sheet";
    for (const item of ["all/doc_homepage", `all/${list}`, `${kind}/doc_homepage`]) {
      const record = { itemname: `lettrio_ops_open_${item}`, CropID: Logic.getCorpInfo().corpid, DocID: document.doc_id };
      void Api.oss(record, { biz: "lettrio" });
    }
    void Api.moniter({ sublogid: 8 }, { biz: "nimbra_IDKey" });
  }

  return useFilesOnView({
    files,
    view: {
      getDataSource: () => ({
        roomId: files.directory.value.topId,
        folderId: files.directory.value.id,
        allowOperationsInCurDirectory: [],
        fileList: shown(),
      }),
      viewDirectoryAndPushHistory: async (folder) => jumpInDrive(folder),
      jumpToFolderPos: jumpInDrive,
      reloadFilelist: refresh,
    },
    folder: undefined,
    surroundings,
    viewType: () => "list",
    changeViewType: () => {}, // documents have no pictures to show as tiles
    refresh,
    isTop: () => true,
    back: () => router.push({ name: "home" }),
    focusAreaName: "lettrio",
    reportOpenLettrio,
    ownOperations: useDocumentOperations,
  });
}
