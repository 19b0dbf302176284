/*
 * Turns an uploader that reports by events into one promise for each picture. The promise's two
 * functions travel with the file as its raw value, and the event that ends the upload settles it.
 * The ids of running uploads are kept so that an abort of the sign-in's signal can cancel them
 * all.
 */
import type { HttpRoad } from "@/common/node/HttpRoad";
import { boardPaths } from "@/common/wire/boards";
import type { SignIn } from "@/node/service/login/SignIn";
import { CargonUploader } from "@/node/service/transfer/blocks/CargonUploader";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

/** Whoever waits for the picture. */
type Waiting = { readonly resolve: (fileId: string) => void; readonly reject: (reason: unknown) => void };
type Slot = Readonly<Record<"dns" | "key" | "file_id", string>>;

/** Brings pictures of posts to the storage service. */
export class BlackboardUploader {
  private readonly cargon: CargonUploader<Waiting>;
  private readonly running = new Set<number>();

  constructor({ rest, signal }: Pick<SignIn, "rest" | "signal">, road: Pick<HttpRoad, "read">, workers: WorkerQueue) {
    this.cargon = new CargonUploader(road, workers);
    this.cargon.createFile = async ({ name, size, sha, md5 }) => {
      const reply = await rest.post(boardPaths.uploadPic, { name, size, sha, md5 });
      const { dns, key, file_id } = (reply?.body ?? {}) as Partial<Slot>;
      // All three are needed to place the file; an empty string counts as missing too.
      if (!dns || !key || !file_id) throw new Error("the board server has no place for the picture");
      // Nothing in the reply is read as "already stored", so isExist is false for each picture.
      return { domain: dns, fileKey: key, fileId: file_id, isExist: false };
    };
    this.cargon.on("fileAdd", ({ id }) => void this.running.add(id));
    this.cargon.on("fileComplete", ({ id, fileId, raw }) => this.end(id, () => raw.resolve(fileId)));
    this.cargon.on("fileError", ({ id, raw }, error) => this.end(id, () => raw.reject(error)));
    // Waiters get the signal's own reason, and so can tell the end of the sign-in from a failed
    // upload.
    this.cargon.on("fileCanceled", ({ id, raw }) => this.end(id, () => raw.reject(signal.reason)));
    signal.addEventListener("abort", () => {
      // A Set may lose entries while it is walked, so it does no harm if cancel reports at once
      // and end deletes the id.
      for (const id of this.running) this.cargon.cancel(id);
    });
  }

  /** Answers the id under which storage has it. */
  add(path: string, size: number): Promise<string> {
    return new Promise((resolve, reject) => this.cargon.add([{ path, size, followsLinks: true, raw: { resolve, reject } }]));
  }

  private end(id: number, tell: () => void): void {
    this.running.delete(id);
    tell();
  }
}
