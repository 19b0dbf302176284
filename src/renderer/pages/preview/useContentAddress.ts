import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isLocalChange, isUpToDate } from "@/renderer/items/fileItemRules";
import { localAddress } from "@/renderer/platform/localAddress";
import { usePlatform } from "@/renderer/platform/platform";

/** Where this window finds what is in a file: on this machine when it is kept here, else on the server. */
export function useContentAddress() {
  const { Logic } = usePlatform();
  return async function findContent(file: UIFileItem): Promise<string> {
    const { id, name, fileId } = file;
    const path = isUpToDate(file) || isLocalChange(file) ? await Logic.getLocalPath(id) : "";
    return path ? localAddress(path, fileId) : Logic.getContentAddress({ id, name, fileId });
  };
}
