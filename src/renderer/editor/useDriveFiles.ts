import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import { fileFieldInfoOf, type DriveFile, type FileFieldInfo, type FileKind } from "@/renderer/editor/fileFieldInfo";
import type { FileSources } from "@/renderer/editor/useFileEntries";
import SaveFileToNimbraDialog from "@/renderer/files/picker/SaveFileToNimbraDialog.vue";
import { isDocType, isFileType } from "@/renderer/items/entryTypes";
import { formatFile } from "@/renderer/items/formatFile";
import { usePlatform } from "@/renderer/platform/platform";

const mostRecent = 5;
const isOfKind: Readonly<Record<FileKind, (type: number) => boolean>> = { Nimbra: isFileType, Lettrio: isDocType };

/** Describes files of the drive for a text, in their order. */
export function useFileFieldInfos() {
  const { Api } = usePlatform();
  return async (files: readonly DriveFile[]): Promise<readonly FileFieldInfo[]> => {
    if (files.length === 0) return [];
    // Whoever is not in their space opens them by these. A member who may not share them can still name them.
    const found = await Api.getShareUrlsByFileIds({ fileIds: files.map(({ id }) => id) }).catch(() => undefined);
    const addresses = new Map(found?.share_urls.map(({ file_id: id, share_url: address }) => [id, address]));
    return files.map((file) => fileFieldInfoOf(file, addresses.get(file.id)));
  };
}

/** Where an editor finds files of the drive. Its picker begins in the given space. */
export function useDriveFiles(spaceId: () => string = () => ""): Required<Pick<FileSources, "loadRecentFiles" | "pickFile">> {
  const { Api, Logic } = usePlatform();
  const { openDialog } = useDialogs();
  const describeFiles = useFileFieldInfos();
  const corpId = (): string => Logic.getCorpInfo().corpid;

  /** What is known on this machine, if there is anything; the server's answer counts the next time. */
  const readRecent = (): Promise<readonly UIFileItem[]> =>
    new Promise((resolve, reject) => {
      Api.getRecentFiles({ corpId: corpId() }, (rows = [], isStored) => {
        if (rows.length > 0 || !isStored) resolve(rows.map((row) => formatFile(row, { corpId: corpId() })));
      }).catch(reject);
    });

  return {
    loadRecentFiles: async (kind) =>
      describeFiles((await readRecent()).filter(({ type }) => isOfKind[kind](type)).slice(0, mostRecent)),
    pickFile: async (kind) => {
      const [file] = await new Promise<readonly UIFileItem[]>((resolve) => {
        const dialog = openDialog(SaveFileToNimbraDialog, {
          title: kind === "Nimbra" ? "选择Nimbra文件" : "选择Lettrio文件",
          confirmButtonTitle: "确认",
          from: "selectFile",
          selectType: "file",
          jumpToTopId: kind === "Nimbra" ? spaceId() : `d.${Logic.getCorpInfo().vid}.o`,
          confirmHandler: resolve,
        });
        void dialog.closed.then(() => resolve([]));
      });
      return file;
    },
  };
}
