import { join } from "node:path";
import { encodeFileName } from "@/common/node/encodeFileName";

/** Where a picture that was fetched for the preview lies in their folder: the shell puts it there, the local service finds it. */
export const previewImageFile = (folder: string, fileId: string, name: string): string =>
  join(folder, encodeFileName(`${fileId}${name}`));
