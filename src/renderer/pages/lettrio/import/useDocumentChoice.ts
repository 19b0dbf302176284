/*
 * Opens the dialog for local documents and turns the choice into files ready for import, or into
 * an empty list. Empty covers a closed dialog, an error and a refused choice alike, so a caller
 * need not tell them apart: the member has already been told where there was something to tell.
 */
import { UPLOAD_MAX_DOCUMENT_SIZE } from "@/common/constants/transfers";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { getFileBaseName, getFileNameWithoutExt } from "@/renderer/items/fileNames";
import type { ImportFile } from "@/renderer/pages/lettrio/import/useDocumentImports";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

const mostFiles = 10;
const filters = [{ name: "文档和表格", extensions: ["txt", "doc", "docx", "xls", "xlsx"] }];
const isTooLarge = ({ size }: ImportFile): boolean => size > UPLOAD_MAX_DOCUMENT_SIZE;

/** Has the member choose documents of this machine. What can't be imported at all, they are told there. */
export function useDocumentChoice() {
  const { Api, Logic, Transmitter } = usePlatform();
  const messages = useMessages();
  const tellFailure = useFailureNote();
  const logger = new Logger("renderer/pages/lettrio/import/useDocumentChoice");

  function refuse(message: string, desc?: string): readonly ImportFile[] {
    void messages.alert({ message, desc, confirmButtonText: "确认", top: "40%" });
    return [];
  }

  /** Of several files those that are too large come along: they stand among the failed ones. */
  async function handleShowOpenDialog(): Promise<readonly ImportFile[]> {
    let files: readonly ImportFile[];
    try {
      const chosen = await Transmitter.showLettrioAppOpenDialog("file", true, true, filters);
      // A missing size counts as 0, so such a file chosen alone is refused below like an empty
      // one.
      files = chosen.map(({ path, size = 0 }) => {
        // The time and the random part keep ids apart when the same path is chosen again. Status
        // questions and cancelling go by this id.
        const id = `${path}.${Date.now()}.${Math.random().toString(36).slice(2)}`;
        return { id, path, size, fileName: getFileBaseName(path) };
      });
    } catch (error) {
      logger.info("handleShowOpenDialog error => ", error);
      // Closing the dialog arrives here as an error with this mark; it is no failure, so the
      // member hears nothing.
      if (!(error as { readonly __CANCEL__?: boolean }).__CANCEL__) tellFailure(error);
      return [];
    }
    const [first] = files;
    if (files.length === 1 && first) {
      if (isTooLarge(first)) return refuse("导入失败", "暂不支持导入20M以上的文档");
      // A name such as ".docx" has nothing left without its extension and is refused.
      if (first.size <= 0 || !getFileNameWithoutExt(first.fileName)) return refuse("导入失败，请稍后重试");
    } else {
      void Api.oss({ itemname: "doc_input_multiselect", CropID: Logic.getCorpInfo().corpid }, { biz: "lettrio" });
      // Files that are too large don't count, as they are not sent: ten small and three large ones
      // pass, eleven small ones are refused together.
      if (files.filter((file) => !isTooLarge(file)).length > mostFiles) return refuse("暂不支持同时选择10个以上文件导入");
    }
    logger.info("uploadFiles list = ", files);
    return files;
  }
  return { handleShowOpenDialog };
}
