import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/useStore";

/** The folder where very large files are kept on their way to others. */
export function useFileHub() {
  const { Api } = usePlatform();
  const store = useStore();
  return {
    isFileHub: (folderId: string): boolean => folderId !== "" && folderId === store.state.folder.filehubPath,
    /** It has another name or place: the next large file gets a new one. */
    giveUpFileHub: async (): Promise<void> => {
      await Api.updateFilehubPathByLocal("");
      store.commit("folder_updateFileHubInfo", { path: "" });
    },
  };
}
