import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** The folder where very large files are kept on their way to others. With another name or place it serves no longer. */
export function useFileHub() {
  const { Api } = usePlatform();
  const store = useStore();
  const messages = useMessages();
  const isFileHub = (folderId: string): boolean => folderId !== "" && folderId === store.state.folder.filehubPath;

  return {
    isFileHub,
    mayRenameFileHub: async (): Promise<boolean> => {
      const message = "重命名后，此文件夹将失去中转文件的功能，即发送超大文件时将在此目录生成新的文件夹来存储";
      const buttons = { cancelButtonText: "取消", confirmButtonText: "仍要重命名" };
      return (await messages.confirm({ title: "重命名提示", message, ...buttons })) === "confirm";
    },
    /** Asks only when it is among the files. */
    mayMove: async (files: readonly UIFileItem[]): Promise<boolean> => {
      if (!files.some(({ id }) => isFileHub(id))) return true;
      const message = "移动后，“文件中转站”将失去中转文件的功能，即发送超大文件时将生成新的文件夹来存储";
      const buttons = { cancelButtonText: "取消", confirmButtonText: "仍要移动" };
      return (await messages.confirm({ title: "移动提示", message, ...buttons })) === "confirm";
    },
    /** The next large file gets a new one. */
    giveUpFileHub: async (): Promise<void> => {
      await Api.updateFilehubPathByLocal("");
      store.commit("folder_updateFileHubInfo", { path: "" });
    },
  };
}
