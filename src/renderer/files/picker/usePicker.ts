import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useDocDefaultFolder } from "@/renderer/files/folder/useDocDefaultFolder";
import { createPicker, type Picker, type PickerParts } from "@/renderer/files/picker/createPicker";
import { orderNumbers } from "@/renderer/items/sortKeys";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Of the documents that a member has made or opened those of late come first; all else is by name. */
const orderIn = (spaceId: string) =>
  /^d\..+\.[co]$/.test(spaceId) ? orderNumbers({ sortKey: "open_time", sortType: "down" }) : {};

/** A picker over the member's own spaces. */
export function usePicker(options: Pick<PickerParts, "selectType" | "mutliSelect" | "barredIds">): Picker {
  const { Api, invoke, Logic } = usePlatform();
  const store = useStore();
  const { folder } = store.state;
  const { mxAuth_getSpaceOperatorAllowOperation, mxAuth_getFileOperatorAllowOperation } = useFileAuth();
  const putDocDefaultFolderFirst = useDocDefaultFolder();
  /** Only the main window is told which folder that is. */
  async function learnDocDefaultFolder(): Promise<void> {
    const { docDefaultPath: path } = (await invoke("CorpManager.getCorpSetting", true)) ?? {};
    if (path !== undefined) store.commit("folder_updateDocDefaultPath", { path });
  }
  learnDocDefaultFolder().catch(() => {}); // logged by the client

  return createPicker({
    ...options,
    listFolder: ({ topId: spaceId, id: fatherId }, isLocal, pageSize) =>
      Api.listFileForPopUpSelection({ spaceId, fatherId, isLocal, offset: 0, pageSize, ...orderIn(spaceId) }),
    toItems: (rows, known) =>
      putDocDefaultFolderFirst(mergeRows(known, rows, { corpId: Logic.getCorpInfo().corpid }), rows[0]?.space_id ?? ""),
    readRights: (id) =>
      folder.spaceList.some((space) => space.id === id)
        ? mxAuth_getSpaceOperatorAllowOperation({ spaceId: id })
        : mxAuth_getFileOperatorAllowOperation({ fileId: id }),
  });
}
