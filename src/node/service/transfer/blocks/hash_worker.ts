/** Reads files, works out their digests and enciphers what is to be sent, in a thread of its own: its calls may block. */
import { createHash } from "node:crypto";
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { parentPort } from "node:worker_threads";
import { storedPieceBytes } from "@/common/wire/storedFile";
import type {
  BlockRequest,
  BlockResult,
  FileDigests,
  HashReply,
  HashRequest,
  WorkerRequest,
} from "@/node/service/transfer/blocks/worker_task";
import { sealPiece } from "@/node/service/transfer/pieceCipher";

const port = parentPort!;
/** For files that are only digested. Nothing waits while it is in use. */
const room = Buffer.allocUnsafeSlow(storedPieceBytes);
/** The one that "cancel" ends. */
let hashing: { isCancelled: boolean } | undefined;

function readBlock({ path, offset, size, fileSize, seal, room: shared }: BlockRequest): BlockResult {
  const file = openSync(path, "r");
  try {
    // A view of the shared room, not a copy: what is read here is seen by the main thread without
    // being sent.
    const plain = Buffer.from(shared, 0, size);
    const length = fill(file, plain, offset);
    // A block is whole or fails: if 1000 bytes are wanted from 5000 on and the file has 5600,
    // `length` is 600 and the error names 5600.
    if (length < size) throw Object.assign(new Error(`the file ends at ${offset + length}`), { code: "EOF" });
    // Digests of the plain content, taken before sealing, which gets the same memory to write to.
    // An empty file has them too, as 0 equals 0.
    const whole = size === fileSize ? { md5: digest("md5", plain), sha: digest("sha1", plain) } : undefined;
    const block = seal && size > 0 ? sealPiece(plain, Buffer.from(shared), seal) : plain;
    return { md5: digest("md5", block), buffer: new Uint8Array(shared, 0, block.length), whole };
  } finally {
    closeSync(file);
  }
}

const digest = (algorithm: "md5" | "sha1", bytes: Buffer): string => createHash(algorithm).update(bytes).digest("hex");

/** Nothing when it was cancelled. */
async function digestFile({ path, offset, size }: HashRequest): Promise<FileDigests | undefined> {
  // Kept in a local as well, so that the end of this run clears only its own mark.
  const own = (hashing = { isCancelled: false });
  const file = openSync(path, "r");
  try {
    const end = size ? offset + size : fstatSync(file).size;
    const [md5, sha] = [createHash("md5"), createHash("sha1")];
    for (let at = offset; at < end && !own.isCancelled;) {
      const piece = room.subarray(0, fill(file, room.subarray(0, end - at), at));
      if (piece.length === 0) break; // it has become shorter
      at += piece.length;
      md5.update(piece);
      sha.update(piece);
      reply({ type: "hash", data: { offset: at - offset } });
      // Messages are delivered between turns of the event loop. Without this pause a "cancel"
      // would be seen only after the last piece.
      await nextTurn(); // a "cancel" may have come
    }
    return own.isCancelled ? undefined : { md5: md5.digest("hex"), sha: sha.digest("hex") };
  } finally {
    closeSync(file);
    if (hashing === own) hashing = undefined;
  }
}

/** From a network drive a piece may come short before the end. */
function fill(file: number, target: Buffer, position: number): number {
  let done = 0;
  while (done < target.length) {
    // Goes on where the last read stopped, in the target and in the file: if 600 of 1000 bytes
    // came, the next call asks for 400 at `position + 600`.
    const count = readSync(file, target, done, target.length - done, position + done);
    if (count === 0) break;
    done += count;
  }
  return done;
}

const reply = (message: HashReply): void => port.postMessage(message);

async function answer(request: WorkerRequest): Promise<void> {
  if (request.type === "chunkMD5") return reply({ type: "done", data: readBlock(request) });
  if (request.type === "hash") {
    const digests = await digestFile(request);
    // A cancelled run sends nothing here; the answer to the "cancel" ends its task.
    return digests && reply({ type: "done", data: digests });
  }
  const data = hashing ? { error: "user cancel upload in sign" } : {};
  if (hashing) hashing.isCancelled = true;
  // A "cancel" is answered even if the digests have just gone out, because the task waits for this
  // reply before it frees the worker.
  return reply({ type: "done", data });
}

port.on("message", (request: WorkerRequest) => {
  // As `answer` is async, what `readBlock` throws arrives here too. The task fails with the code,
  // and the thread lives on for the next one.
  answer(request).catch(({ code = "", message, stack = "" }: NodeJS.ErrnoException) =>
    reply({ type: "retry", errorCode: code, errorMessage: message, stack }),
  );
});
// Sent once the listener is in place; the pool gives no work before it.
reply({ type: "ready" });
