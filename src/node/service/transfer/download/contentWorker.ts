/** Makes plain, checked files of what downloads bring. It deciphers, digests and writes in a thread of its own: its calls may block. */
import { createHash } from "node:crypto";
import { closeSync, fdatasync, fstatSync, ftruncateSync, openSync, readSync, renameSync, rmSync, write } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { promisify } from "node:util";
import { parentPort } from "node:worker_threads";
import PQueue from "p-queue";
import { plainPieceBytes, storedPieceBytes } from "@/common/wire/storedFile";
import type { ContentCall, ContentReply, ContentTask, Flaw } from "@/node/service/transfer/download/ContentThread";
import { openPiece, type PieceCipher } from "@/node/service/transfer/pieceCipher";

const port = parentPort!;
const writeThrough = promisify(fdatasync);
const writeSome = promisify(write);

/** For a plain piece, until it takes the place of the stored one. */
const room = Buffer.allocUnsafeSlow(storedPieceBytes);

/** The whole process has four threads for its files. On a slow disk several large downloads would take them all. */
const [writing, flushing] = [new PQueue({ concurrency: 1 }), new PQueue({ concurrency: 1 })];

/** So much may wait to be written through. At the end nobody waits for the disk to take a whole large file. */
const mostUnflushedBytes = 32 * 1024 ** 2;

class ContentError extends Error {
  constructor(
    readonly flaw: Flaw,
    message: string,
  ) {
    super(message);
  }
}

/** One file on its way. It grows by whole pieces, so that another attempt can go on behind them. */
class PartFile {
  private readonly file: number;
  private readonly digest = createHash("md5");
  /** Plain bytes in a full piece. */
  private readonly pieceBytes: number;
  private cipher: PieceCipher;
  private length = 0;
  private flushedLength = 0;
  private flushing: Promise<void> | undefined;
  /** The system tells of it once, and nobody knows what of the file has reached the disk. */
  private loss: ContentError | undefined;
  private isClosed = false;

  constructor(private readonly task: ContentTask) {
    this.file = openSync(task.path, "a+", 0o600);
    this.pieceBytes = task.key ? plainPieceBytes : storedPieceBytes;
    this.cipher = task.cipher;
  }

  /** Answers how many stored bytes need not come again. */
  async begin(): Promise<number> {
    const { sizeBytes, storedBytes } = this.task;
    const { size } = fstatSync(this.file);
    const isComplete = size === sizeBytes;
    const kept = isComplete ? size : size > sizeBytes ? 0 : size - (size % this.pieceBytes);
    if (kept !== size) ftruncateSync(this.file, kept);
    while (this.length < kept) {
      const count = readSync(this.file, room, 0, Math.min(room.length, kept - this.length), this.length);
      if (count === 0) throw new Error("the file has become shorter");
      this.digest.update(room.subarray(0, count));
      this.length += count;
      await nextTurn(); // others go on
      if (this.isClosed) throw new Error("closed");
    }
    return isComplete ? storedBytes : (kept / this.pieceBytes) * storedPieceBytes;
  }

  /** Whole pieces, but for the last one of the file. */
  async append(stored: Uint8Array): Promise<void> {
    if (this.loss) throw this.loss;
    for (let at = 0; at < stored.length; at += storedPieceBytes) {
      const piece = stored.subarray(at, at + storedPieceBytes);
      const plain = this.task.key ? this.decipher(piece) : piece;
      const written = writing.add(() => this.write(plain));
      this.digest.update(plain); // meanwhile
      await written;
    }
    if (this.length - this.flushedLength >= mostUnflushedBytes) this.flushing ??= flushing.add(() => this.flush());
  }

  async finish(): Promise<void> {
    const { md5, path, finishedPath } = this.task;
    if (md5 && this.digest.digest("hex") !== md5) throw new ContentError("digest", "the digest is another one");
    await this.flushing;
    await this.flush();
    if (this.loss) throw this.loss;
    renameSync(path, finishedPath);
  }

  /** What is wrong is of no use to the next attempt. */
  async close(isSpoiled: boolean): Promise<void> {
    this.isClosed = true;
    await this.flushing;
    closeSync(this.file);
    if (isSpoiled || this.loss) rmSync(this.task.path, { force: true });
  }

  private async flush(): Promise<void> {
    const { length } = this;
    try {
      await writeThrough(this.file);
    } catch (error) {
      this.loss = new ContentError("disk", (error as Error).message);
    }
    this.flushedLength = length;
    this.flushing = undefined;
  }

  private async write(plain: Uint8Array): Promise<void> {
    try {
      for (let done = 0; done < plain.length;) done += (await writeSome(this.file, plain, done)).bytesWritten;
    } catch (error) {
      ftruncateSync(this.file, this.length); // a full disk takes half of it
      throw new ContentError("disk", (error as Error).message);
    }
    this.length += plain.length;
  }

  private decipher(piece: Uint8Array): Uint8Array {
    const { key, sizeBytes } = this.task;
    const plainBytes = Math.min(plainPieceBytes, sizeBytes - this.length);
    const open = (cipher: PieceCipher): Buffer | undefined => openPiece(piece, room, plainBytes, { key, cipher });
    const plain = this.length === 0 ? this.findCipher(open) : (open(this.cipher) ?? this.findCipher(open));
    if (!plain) throw new ContentError("cipher", "the content does not open with its key");
    return Buffer.from(piece.buffer, piece.byteOffset, plainBytes).fill(plain);
  }

  /** What has come shows which one it was: the company may have changed it since, or could not be asked. */
  private findCipher(open: (cipher: PieceCipher) => Buffer | undefined): Buffer | undefined {
    const { cipher: likely, sizeBytes, md5 } = this.task;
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
    return first;
  }
}

const files = new Map<number, PartFile>();

async function answer({ file: id, ...call }: ContentCall): Promise<number> {
  if (call.name === "begin") {
    const opened = new PartFile(call.task);
    files.set(id, opened);
    return opened.begin();
  }
  const file = files.get(id);
  if (call.name === "close") {
    files.delete(id);
    await file?.close(call.isSpoiled);
  } else if (!file) throw new Error("the file was open in a thread that has ended");
  else await (call.name === "append" ? file.append(call.stored) : file.finish());
  return 0;
}

port.on("message", (call: ContentCall) => {
  answer(call).then(
    (value) => port.postMessage({ id: call.id, value } satisfies ContentReply),
    (error: Error) => {
      const failure = { message: error.message, flaw: error instanceof ContentError ? error.flaw : undefined };
      port.postMessage({ id: call.id, failure } satisfies ContentReply);
    },
  );
});
