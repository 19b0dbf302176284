/** The digest process: answers each task with one message, until its parent ends it. */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import type { Checksum, DigestTask } from "@/node/service/fs/FsChecksum";

async function digest({ algorithm, filePath }: DigestTask): Promise<Checksum> {
  try {
    const hash = createHash(algorithm);
    for await (const piece of createReadStream(filePath, { highWaterMark: 8192 })) hash.update(piece as Buffer);
    return { success: true, filePath, checksum: hash.digest("hex") };
  } catch {
    return { success: false, filePath };
  }
}

process.on("message", (task: DigestTask) => void digest(task).then((answer) => process.send?.(answer)));
process.on("disconnect", () => process.exit());
