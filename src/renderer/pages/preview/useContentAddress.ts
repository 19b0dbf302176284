import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isLocalChange, isUpToDate } from "@/renderer/items/fileItemRules";
import { isLarge } from "@/renderer/pages/preview/picture/largePicture";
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

/** Tells what could not be fetched from what can't be shown. Files of this machine are there. */
export async function canRead(address: string): Promise<boolean> {
  if (address.startsWith("/_local")) return true;
  const answer = await fetch(address, { headers: { range: "bytes=0-0" } }).catch(() => undefined);
  await answer?.body?.cancel();
  return answer?.ok === true;
}

/** A larger one would keep the member's connection busy for what they may never look at. */
const mostAheadBytes = 10 * 1024 * 1024;

/** The browser forgets what no element shows. */
let ahead: HTMLImageElement | undefined;
function readAhead(address: string): void {
  const image = new Image();
  ahead = image;
  image.onload = () => {
    const { naturalWidth: width, naturalHeight: height } = image;
    if (ahead === image && !isLarge({ width, height })) image.decode().catch(() => {}); // whoever shows it tells why it can't be
  };
  image.src = address;
}

/** Pictures that the member may have are fetched once: who comes back to one sees it at once, also without a network. */
export function usePictureAddress() {
  const { Logic, invoke } = usePlatform();
  const findContent = useContentAddress();

  /** "" when it can't be had, or when another one is wanted by now. */
  async function fetchPicture({ id, name, fileId }: UIFileItem): Promise<string> {
    const path = (await Logic.getLocalImageTmpPath(fileId, name)) || (await Logic.downloadImage({ id, name, fileId }, "preview"));
    return path && localAddress(path, fileId);
  }

  return {
    async findPicture(file: UIFileItem, mayDownload: boolean, signal: AbortSignal): Promise<string> {
      if (isKept(file) && mayDownload) invoke("RecentFileManager.recordFileOpenOpToRecent", file.id).catch(() => {}); // logged by the client
      if (isKept(file) || !mayDownload) return findContent(file);
      return (await fetchPicture(file)) || (signal.aborted ? "" : findContent(file));
    },
    /** The member is about to go there: it is kept in memory until the next one. */
    async fetchAhead(file: UIFileItem): Promise<void> {
      if (!isKept(file) && Number(file.size) > mostAheadBytes) return;
      const address = await (isKept(file) ? findContent(file) : fetchPicture(file));
      if (address) readAhead(address);
    },
  };
}
