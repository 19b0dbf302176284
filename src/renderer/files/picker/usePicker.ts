import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useDocDefaultFolder } from "@/renderer/files/folder/useDocDefaultFolder";
import { createPicker, type Picker, type PickerParts } from "@/renderer/files/picker/createPicker";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** A picker over the member's own spaces. */
export function usePicker(options: Pick<PickerParts, "selectType" | "mutliSelect" | "barredIds">): Picker {
  const { Api, Logic } = usePlatform();
  const { folder } = useStore().state;
  const { mxAuth_getSpaceOperatorAllowOperation, mxAuth_getFileOperatorAllowOperation } = useFileAuth();
  const putDocDefaultFolderFirst = useDocDefaultFolder();

  return createPicker({
    ...options,
    listFolder: ({ topId: spaceId, id: fatherId }, isLocal, pageSize) =>
      Api.listFileForPopUpSelection({ spaceId, fatherId, isLocal, offset: 0, pageSize }),
    toItems: (rows, known) =>
      putDocDefaultFolderFirst(mergeRows(known, rows, { corpId: Logic.getCorpInfo().corpid }), rows[0]?.space_id ?? ""),
    readRights: (id) =>
      folder.spaceList.some((space) => space.id === id)
        ? mxAuth_getSpaceOperatorAllowOperation({ spaceId: id })
        : mxAuth_getFileOperatorAllowOperation({ fileId: id }),
  });
}
