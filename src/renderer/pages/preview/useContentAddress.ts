import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isLocalChange, isUpToDate } from "@/renderer/items/fileItemRules";
import { localAddress } from "@/renderer/platform/localAddress";
import { usePlatform } from "@/renderer/platform/platform";

const isKept = (file: UIFileItem): boolean => isUpToDate(file) || isLocalChange(file);

/** Where this window finds what is in a file: on this machine when it is kept here, else on the server. */
export function useContentAddress() {
  const { Logic } = usePlatform();
  return async function findContent(file: UIFileItem): Promise<string> {
    const { id, name, fileId } = file;
    const path = isKept(file) ? await Logic.getLocalPath(id) : "";
    return path ? localAddress(path, fileId) : Logic.getContentAddress({ id, name, fileId });
  };
}

/** Pictures that the member may have are fetched once: who comes back to one sees it at once, also without a network. */
export function usePictureAddress() {
  const { Logic, invoke } = usePlatform();
  const findContent = useContentAddress();
  return async function findPicture(file: UIFileItem, mayDownload: boolean, signal: AbortSignal): Promise<string> {
    const { id, name, fileId } = file;
    if (isKept(file) && mayDownload) invoke("RecentFileManager.recordFileOpenOpToRecent", id).catch(() => {}); // logged by the client
    if (isKept(file) || !mayDownload) return findContent(file);
    const path = (await Logic.getLocalImageTmpPath(fileId, name)) || (await Logic.downloadImage({ id, name, fileId }, "preview"));
    if (path) return localAddress(path, fileId);
    return signal.aborted ? "" : findContent(file);
  };
}
