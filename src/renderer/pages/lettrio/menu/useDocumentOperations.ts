/*
 * Maps the keys of the documents' menu to what they do with the chosen files. Opening, forwarding,
 * links and deletion go through the shared file actions, pins through the object that the window
 * offers, so this works only inside that window. Reports are sent along the way and never waited
 * for. Deletion asks first, and pins are taken off only after the files are gone.
 */
import { defineAsyncComponent } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import type { FilesActions } from "@/renderer/files/filesPage";
import { linkKindOf } from "@/renderer/files/operations/shareLinks";
import type { FileOperations } from "@/renderer/files/operations/useFileCommands";
import { useNewDocuments } from "@/renderer/files/operations/useNewDocuments";
import { useI18n } from "@/renderer/i18n/i18n";
import { isAllLettrioDoc } from "@/renderer/items/fileItemRules";
import { useLettrioWindow } from "@/renderer/pages/lettrio/lettrioWindow";
import { useDocumentReports } from "@/renderer/pages/lettrio/menu/useDocumentReports";
import { usePlatform } from "@/renderer/platform/platform";
import { nameInSentence } from "@/renderer/utils/nameInSentence";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

type Files = readonly UIFileItem[];
type FileOperation = FileOperations[string];

/**
 * Fetched when the dialog is first drawn, not with the window.
 */
const SaveFileToNimbraDialog = defineAsyncComponent(() => import("@/renderer/files/picker/SaveFileToNimbraDialog.vue"));

/** What is done to documents otherwise than to the files of the drive, or not there at all. */
export function useDocumentOperations(actions: FilesActions): FileOperations {
  const { Api, Logic } = usePlatform();
  const { openDialog } = useDialogs();
  const messages = useMessages();
  const { translate, translatePlural } = useI18n();
  const { pinned } = useLettrioWindow();
  const { duplicateOnlineFile } = useNewDocuments();
  const { reportOfList, reportOfPins } = useDocumentReports();
  const tellFailure = useFailureNote();

  // Makes an operation on one file fit for a list: the first file counts, the others are ignored,
  // and an empty list does nothing.
  const onFirst =
    (operate: (file: UIFileItem) => unknown): FileOperation =>
    ([first]) =>
      first && operate(first);

  // One file gets a title by its kind, a warning by its owner and its name; several get only their
  // number, so three files ask with x = 3.
  function deletionQuestion(files: Files) {
    const [file] = files;
    const question = { size: "big", isDangerous: true, confirmButtonText: "删除" } as const;
    // An empty list would ask about 0 files, but handleDelete returns before it comes to that.
    if (!file || files.length > 1) {
      const message = translatePlural("确认要删除{x}个Lettrio？", files.length, { x: files.length });
      return { ...question, title: "删除", message };
    }
    const [title, ofOwn, ofOthers] = isAllLettrioDoc(file)
      ? ["删除文档", "删除后，如果文档已分享给其他人，其他人也将无法访问", "确认从最近浏览中删除此文档？"]
      : ["删除表格", "删除后，如果表格已分享给其他人，其他人也将无法访问", "确认从最近浏览中删除此表格？"];
    // Decides which warning is true: an own document is lost to everybody it was shared with,
    // another's only leaves the recent ones.
    const isOwn = file.creatorVid === Logic.getCorpInfo().vid;
    return { ...question, title, message: translate(isOwn ? ofOwn : ofOthers), desc: `“${nameInSentence(file.name)}”` };
  }

  async function handleDelete(files: Files): Promise<void> {
    if (files.length === 0 || (await messages.confirm(deletionQuestion(files))) !== "confirm") return;
    try {
      // A false result ends it quietly, with no report and the pins untouched; only a thrown error
      // is told to the member.
      if (!(await actions.deleteMixinOperation(files))) return;
    } catch (error) {
      return tellFailure(error, "删除失败，请重试");
    }
    void Api.oss({ itemname: "lettrio_ops_delete", CropID: Logic.getCorpInfo().corpid }, { biz: "lettrio" });
    void Api.moniter({ sublogid: 9 }, { biz: "nimbra_IDKey" });
    // The pinned files are picked before the first removal, so the loop does not depend on a list
    // that it changes. Each removal is awaited, because all of them alter the same pins.
    for (const file of files.filter(pinned.isPinned)) {
      reportOfPins("doc_pin_listmenu_remove", file);
      await pinned.deleteTopFile(file);
    }
  }

  return {
    downloadAndOpen: actions.open,
    topfile_open(files) {
      if (files[0]) reportOfPins("doc_pin_file_menu_open", files[0]);
      return actions.open(files);
    },
    forword2HX(files) {
      void Api.moniter({ sublogid: 6 }, { biz: "nimbra_IDKey" });
      return actions.forwardHalyxMixinOperation(files, "Lettrio");
    },
    link: onFirst((file) => actions.copyLinkMixinOperation(file, linkKindOf(file), true, "Lettrio")),
    add2TopFile: onFirst((file) => {
      reportOfPins("doc_pin_listmenu_add", file);
      return pinned.setFileToTop(file);
    }),
    deleteTopFile: onFirst((file) => {
      reportOfPins("doc_pin_listmenu_remove", file);
      return pinned.deleteTopFile(file);
    }),
    add2Drive: onFirst((file) => {
      reportOfList("lettrio_addtodrive", file);
      // The share code is handed over as a function, so it is read from the file when the dialog
      // wants it.
      openDialog(SaveFileToNimbraDialog, { docId: file.doc_id, getShareCode: () => file.share_code });
    }),
    duplicate: onFirst(duplicateOnlineFile),
    delete: handleDelete,
  };
}
