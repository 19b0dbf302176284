/** The digest process: answers each task with one message, until its parent ends it. */
import { createHash } from "node:crypto";
import { closeSync, openSync, readSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Checksum, DigestTask } from "@/node/service/disk/FsChecksum";

const piece = Buffer.allocUnsafe(8192);
const piecesPerTurn = 10_000;

/** Reads without giving way, which takes a quarter of the time: this process has nothing else to do. */
async function digestFile({ algorithm, filePath }: DigestTask): Promise<string> {
  const hash = createHash(algorithm);
  const file = openSync(filePath, "r");
  try {
    // Up to an empty read: from a network drive a piece may come short before the end.
    for (let count = 1, size = readSync(file, piece); size > 0; count++, size = readSync(file, piece)) {
      hash.update(piece.subarray(0, size));
      if (count % piecesPerTurn === 0) await nextTurn(); // the parent may have gone
    }
  } finally {
    closeSync(file);
  }
  return hash.digest("hex");
}

process.on("message", (task: DigestTask) => {
  const { filePath } = task;
  digestFile(task).then(
    (checksum) => process.send?.({ success: true, filePath, checksum } satisfies Checksum),
    () => process.send?.({ success: false, filePath } satisfies Checksum),
  );
});
process.on("disconnect", () => process.exit());
