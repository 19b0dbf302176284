/** Deciphers downloads and works out their digests, each behind the finished front of its file, while the rest still comes. */
import { createHash } from "node:crypto";
import { closeSync, fdatasync, openSync, readSync, renameSync, rmSync, writeSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { promisify } from "node:util";
import { parentPort } from "node:worker_threads";
import { plainPieceBytes, storedPieceBytes } from "@/common/wire/storedFile";
import type { OpenAnswer, OpenRequest, OpenTask } from "@/node/service/transfer/download/ContentOpener";
import { openPiece, type PieceCipher } from "@/node/service/transfer/pieceCipher";

/**
 * Set only in a worker thread. On the main thread it is null, and the listener at the end would
 * throw.
 */
const port = parentPort!;
/**
 * Promisified, so a slow flush leaves this thread free for the other openings.
 */
const writeThrough = promisify(fdatasync);

/**
 * Its kind travels in the answer. Failures of the disk and a stop carry none.
 */
class Spoiled extends Error {
  constructor(readonly kind: "cipher" | "digest") {
    super(`the content is not what the server has registered: ${kind}`);
  }
}

/** One file. Its calls block, which costs nobody anything here; between two pieces the others have their turn. */
class Opening {
  private readonly digest = createHash("md5");
  /**
   * Reused for each piece, so one must be digested and written before the next is read. Its memory
   * starts unfilled; `readWhole` fills the part in use first.
   */
  private readonly piece = Buffer.allocUnsafeSlow(storedPieceBytes);
  private cipher: PieceCipher;
  private isStopped = false;
  /**
   * Ends the wait in `open`. A call while nobody waits does no harm, since a promise settles once.
   */
  private wake = (): void => {};

  constructor(
    private readonly task: OpenTask,
    /** So many stored bytes are there. */
    private front: number,
  ) {
    this.cipher = task.cipher;
  }

  follow(front: number): void {
    this.front = front;
    this.wake();
  }

  /**
   * Noticed before the next piece is read. After the last piece nobody looks any more, and the
   * file is finished all the same.
   */
  stop(): void {
    this.isStopped = true;
    this.wake();
  }

  /**
   * With a key the plain bytes go into a draft; without one the stored file is only checked, then
   * renamed.
   */
  async run(): Promise<void> {
    const { storedPath, draftPath, finishedPath, key } = this.task;
    const stored = openSync(storedPath, "r+");
    const plain = key ? openSync(draftPath, "w", 0o600) : undefined;
    try {
      await this.open(stored, plain);
      await writeThrough(plain ?? stored);
    } catch (error) {
      if (plain) rmSync(draftPath, { force: true });
      throw error;
    } finally {
      closeSync(stored);
      if (plain) closeSync(plain);
    }
    // Only after flush and close, so the finished name never stands for half a file. The stored
    // file goes last: until then its content can be had again.
    renameSync(plain ? draftPath : storedPath, finishedPath);
    if (plain) rmSync(storedPath, { force: true });
  }

  private async open(stored: number, plain: number | undefined): Promise<void> {
    const { storedBytes, md5 } = this.task;
    for (let at = 0; at < storedBytes; at += storedPieceBytes) {
      const end = Math.min(at + storedPieceBytes, storedBytes);
      // A loop, because a new front may still lie before `end`.
      while (this.front < end && !this.isStopped) await new Promise<void>((done) => (this.wake = done));
      if (this.isStopped) throw new Error("stopped");
      const piece = this.piece.subarray(0, end - at);
      readWhole(stored, piece, at);
      const bytes = plain ? this.decipher(piece, at / storedPieceBytes) : piece;
      if (plain) writeWhole(plain, bytes);
      this.digest.update(bytes);
      await nextTurn();
    }
    // An empty digest means there is nothing to compare. A file of no bytes skips the loop and is
    // compared too.
    if (md5 && this.digest.digest("hex") !== md5) throw new Spoiled("digest");
  }

  private decipher(piece: Buffer, index: number): Buffer {
    const { key, sizeBytes } = this.task;
    // The last piece is shorter: with two full pieces and 10 bytes more, index 2 gives 10.
    const plainBytes = Math.min(plainPieceBytes, sizeBytes - index * plainPieceBytes);
    const open = (cipher: PieceCipher): Buffer | undefined => openPiece(piece, plainBytes, { key, cipher });
    const plain = index === 0 ? this.findCipher(open) : open(this.cipher);
    if (!plain) throw new Spoiled("cipher");
    return plain;
  }

  /** The first piece shows which one it was: the company may have changed it since, or could not be asked. */
  private findCipher(open: (cipher: PieceCipher) => Buffer | undefined): Buffer | undefined {
    const { cipher: likely, sizeBytes, md5 } = this.task;
    // The digest covers the whole file, so it can judge the first piece only when there is no
    // second.
    const canCheck = md5 !== "" && sizeBytes <= plainPieceBytes;
    let first: Buffer | undefined;
    for (const cipher of [likely, likely === "aes" ? "sm4" : "aes"] as const) {
      const plain = open(cipher);
      // A single byte of padding may be right by chance.
      const isRight = plain && (!canCheck || createHash("md5").update(plain).digest("hex") === md5);
      if (isRight) this.cipher = cipher;
      if (isRight) return plain;
      first ??= plain;
    }
    // Opened, but with the wrong digest: `open` then reports "digest" and not "cipher".
    return first;
  }
}

/**
 * A read may bring less than asked for. Zero means the end of the file, and going on would never
 * finish.
 */
function readWhole(file: number, target: Buffer, position: number): void {
  for (let done = 0; done < target.length;) {
    const count = readSync(file, target, done, target.length - done, position + done);
    if (count === 0) throw new Error("the file is shorter than what has come");
    done += count;
  }
}

function writeWhole(file: number, bytes: Buffer): void {
  for (let done = 0; done < bytes.length;) done += writeSync(file, bytes, done);
}

const openings = new Map<number, Opening>();

port.on("message", ({ id, task, front, isStopped }: OpenRequest) => {
  const running = openings.get(id);
  // Messages for an opening that has already answered find nothing here and are dropped.
  if (isStopped) return running?.stop();
  if (!task) return running?.follow(front);
  const opening = new Opening(task, front);
  openings.set(id, opening);
  const answer = (failure?: OpenAnswer["failure"]): void => {
    openings.delete(id);
    port.postMessage({ id, failure } satisfies OpenAnswer);
  };
  opening.run().then(
    () => answer(),
    (error: Error) => answer({ message: error.message, spoiled: error instanceof Spoiled ? error.kind : undefined }),
  );
  return undefined;
});
