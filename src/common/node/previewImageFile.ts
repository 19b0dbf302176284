import { join } from "node:path";
import { encodeFileName } from "@/common/node/encodeFileName";

/**
 * Where a picture that was fetched for the preview lies in their folder: the shell puts it there, the local service finds it. Each version
 * has its own.
 */
export const previewImageFile = (folder: string, storeId: string, name: string): string =>
  join(folder, encodeFileName(`${storeId}${name}`));
