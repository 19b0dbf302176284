import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { listNames } from "@/node/service/disk/Stats";

/**
 * Whether the folder's disk gives names back as they were given. On any other one each file would seem to be new, and renamed by the
 * member, without end. Fails when nothing can be written there.
 */
export async function keepsNames(folder: string): Promise<boolean> {
  const name = `.Nimbra-É-${randomUUID()}`.normalize("NFC");
  const path = join(folder, name);
  await writeFile(path, "", { flag: "wx" });
  try {
    return (await listNames(folder)).includes(name);
  } finally {
    await rm(path, { force: true });
  }
}
