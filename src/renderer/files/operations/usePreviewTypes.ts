/*
 * Builds tests that compare a file's extension with the lists in the store, one for each kind, and
 * joins five of them into a test for office files.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { getFileExt } from "@/renderer/items/fileNames";
import { useStore } from "@/renderer/platform/useStore";

type Named = Partial<Pick<UIFileItem, "name">>;

/** Whether a file can be shown in a window of ours, and as what. The company says which extensions belong to a kind. */
export function usePreviewTypes() {
  const { getters } = useStore();

  // The list is read at each call, so a changed configuration takes effect without building the
  // tests again. Case is ignored on both sides: "A.PDF" matches an entry "pdf".
  const isPreviewType =
    (kind: keyof typeof getters.supportPreviewTypeMap) =>
    ({ name }: Named = {}): boolean => {
      const extension = getFileExt(name).toLowerCase();
      // A name without an extension belongs to no kind, even if a list held an empty entry.
      return extension !== "" && getters.supportPreviewTypeMap[kind].some((suffix) => suffix.toLowerCase() === extension);
    };
  const isPreviewDoc = isPreviewType("word");
  const isPreviewPPT = isPreviewType("ppt");
  const isPreviewExcel = isPreviewType("excel");
  const isPreviewPdf = isPreviewType("pdf");
  const isPreviewTxt = isPreviewType("txt");
  const officeKinds = [isPreviewPdf, isPreviewDoc, isPreviewExcel, isPreviewPPT, isPreviewTxt];

  return {
    isPreviewMusic: isPreviewType("audio"),
    isPreviewVideo: isPreviewType("video"),
    isPreviewImage: isPreviewType("image"),
    isPreviewDoc,
    isPreviewPPT,
    isPreviewExcel,
    isPreviewPdf,
    isPreviewTxt,
    isPreviewOffice: (file?: Named): boolean => officeKinds.some((isShown) => isShown(file)),
  };
}
