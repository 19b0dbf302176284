/*
 * Turns an uploader that works by events into one promise for each file. send puts a File and its
 * callbacks into the sending map and hands the File to the uploader, whose events find the
 * callbacks again by that same object. On the way the uploader asks register for a storage key and
 * id, and once the upload is complete, send reports the result to the server and answers the id it
 * gets back. Both requests go through ask, which throws on a bad reply.
 */
import { encodeForm } from "@/common/encodeForm";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { CargonWebUploader } from "@/renderer/editor/uploads/CargonWebUploader";
import type { CargonFile } from "@/renderer/editor/uploads/CargonFile";

type Reply = { readonly head: { readonly ret: number }; readonly body: Readonly<Record<string, unknown>> };
type Sending = {
  readonly onProgress: (share: number) => void;
  readonly done: (storeId: string) => void;
  readonly fail: (error: Error) => void;
};

/** Puts local files at the top of a space, two at once, by the page's own road to the drive server. */
export class Attachments {
  private readonly sending = new Map<File, Sending>();
  private readonly uploader = new CargonWebUploader({
    events: {
      createFile: (file, registered) =>
        void this.register(file).then(
          (registration) => registered(true, registration),
          (error: Error) => registered(false, error),
        ),
      // The uploader counts to 100 and send's callers to 1, so 50 becomes 0.5.
      fileUpload: (percent, file) => this.sending.get(file.get("h5File"))?.onProgress(percent / 100),
      fileComplete: (file) => this.take(file)?.done(file.get("fileId")),
      fileError: (error, file) => {
        // The uploader keeps a failed file in its queue, so it has to be taken out here.
        this.uploader.cancel(file.id); // another try begins anew
        this.take(file)?.fail(new Error(error));
      },
    },
  });

  constructor(
    /** "/~/" and the server's host. */
    private readonly serverBase: string,
    private readonly owner: Readonly<Record<"corp_id" | "vid" | "space_id", string>>,
  ) {}

  /** Answers the id of the new file. */
  async send(file: File, onProgress: (share: number) => void): Promise<string> {
    const storeId = await new Promise<string>((done, fail) => {
      this.sending.set(file, { onProgress, done, fail });
      this.uploader.add([file]);
    });
    // The upload is complete, but the id of the new file comes from this second request; if it
    // fails, send rejects all the same.
    const { new_file_2: made } = await this.ask(Vorlix_FileCreateFunc.kNewUploadResult, file, { store_id: storeId });
    return String((made as { readonly file_id: string }).file_id);
  }

  private take(file: CargonFile): Sending | undefined {
    const key = file.get("h5File");
    const sending = this.sending.get(key);
    this.sending.delete(key);
    return sending;
  }

  private async register(file: CargonFile) {
    const { h5File, sha, md5 } = file.toJSON();
    const { key, store_id: fileId } = await this.ask(Vorlix_FileCreateFunc.kNewCreateFile, h5File, { sha, md5 });
    // Storage is reached by way of the drive server: pages have no road to other hosts.
    return { domain: this.serverBase.split("/").at(-1) ?? "", fileKey: String(key), fileId: String(fileId) };
  }

  /**
   * A failed HTTP status and a nonzero ret both throw, the second with ret as the error's code.
   * The fields of more are spread last, so they win over others of the same name.
   */
  private async ask(func: number, { name, size }: File, more: Readonly<Record<string, string>>): Promise<Reply["body"]> {
    const fields = {
      ...this.owner,
      from_lettrio: "true",
      father_id: this.owner.space_id,
      name,
      size: String(size),
      func: String(func),
      ...more,
    };
    const reply = await fetch(`${this.serverBase}/cgi-bin/disk/filecreate`, {
      method: "POST",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
      body: encodeForm(fields), // URLSearchParams would write a blank as "+"
    });
    if (!reply.ok) throw new Error(`http,${reply.status}`);
    const { head, body } = (await reply.json()) as Reply;
    if (head.ret !== 0) throw Object.assign(new Error("response body error"), { code: head.ret });
    return body;
  }
}
