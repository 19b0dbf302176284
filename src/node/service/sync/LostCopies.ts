import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { inChunks } from "@/common/utils/inChunks";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { ExtendedAttributeHelper } from "@/node/service/disk/ExtendedAttributeHelper";
import { look } from "@/node/service/disk/Stats";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { ServedFolder } from "@/node/service/sync/PathParser";

const filesAtOnce = 32;

/**
 * A new store knows nothing of what was closed to the member before. Copies of that, which an earlier one has left, would go up as new files,
 * for all to read: their marks tell what they are.
 */
export class LostCopies {
  constructor(
    private readonly files: Pick<UserTables["files"], "findNeverKnown" | "getFileByLocalPath">,
    private readonly request: Pick<FileListRequest, "findClosed">,
  ) {}

  /** Those of the new entries of a folder that are such copies, or folders with one in them. */
  async findClosed(paths: readonly string[], folder: ServedFolder): Promise<readonly string[]> {
    const marked: Array<{ readonly path: string; readonly fileId: string }> = [];
    for (const path of paths) for (const fileId of await this.readMarks(path)) marked.push({ path, fileId });
    const lost = await this.files.findNeverKnown(marked.map(({ fileId }) => fileId));
    if (lost.length === 0) return [];
    const closed = new Set(await this.request.findClosed(folder.spaceId, folder.id, lost));
    return marked.filter(({ fileId }) => closed.has(fileId)).map(({ path }) => path);
  }

  private async readMarks(path: string): Promise<readonly string[]> {
    const isFolder = (await look(path))?.isDirectory();
    // What is in a folder that the server has is looked at by itself.
    if (isFolder && (await this.files.getFileByLocalPath(path))) return [];
    const marks: string[] = [];
    const files = isFolder ? await listFiles(path) : [path];
    for (const some of inChunks(files, filesAtOnce))
      marks.push(...(await Promise.all(some.map((file) => ExtendedAttributeHelper.getEaFileId(file)))));
    return marks.filter((fileId) => fileId !== "");
  }
}

/** Anywhere below. What can't be read can't go up, either. */
async function listFiles(folder: string): Promise<readonly string[]> {
  const files: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) files.push(...(await listFiles(path)));
    else if (entry.isFile()) files.push(path);
  }
  return files;
}
