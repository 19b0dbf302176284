/*
 * Uploads buffers as files into a new folder, talking to the server's endpoints directly. For each
 * file the bytes are sealed, registered, posted to the address that the registration returned, and
 * then reported. Each request needs something from the one before it, so the steps for one file
 * run in order, while several workers send different files at the same time. All of them share one
 * HTTP road, one converter and one counter for the next file.
 */
import { createHash, randomBytes } from "node:crypto";
import { HttpRoad } from "@/common/node/HttpRoad";
import { CargonConverter } from "@/common/wire/cargonConverter";
import { Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc, Vorlix_ReportAddrFunc } from "@/common/wire/files";
import { storedSizeOf } from "@/common/wire/storedFile";
import { sealPiece } from "@/node/service/transfer/pieceCipher";
import { formOf, type DriveClient } from "../standins/clients.fixture";
import type { FileRecord, Registration } from "../standins/storage/storageClient.fixture";

/**
 * The number of workers, and so the most files that are on their way at once.
 */
const sideBySide = 5;
const digestOf = (algorithm: "md5" | "sha1", bytes: Uint8Array): string => createHash(algorithm).update(bytes).digest("hex");

/** Brings small files to the server by just the requests that each of them needs. */
export class BareTransfers {
  private readonly road = new HttpRoad({ getProxyConfig: async () => ({}) as never });
  private readonly converter = new CargonConverter();

  constructor(
    private readonly drive: DriveClient,
    private readonly spaceId: string,
  ) {}

  /** Into a new folder, as the program does: where thousands lie already, the stand-in takes its time. */
  async sendAll(name: string, contents: readonly Buffer[]): Promise<void> {
    // The space's own id stands as the father, which puts the new folder directly under the space.
    const space = { space_id: this.spaceId, father_id: this.spaceId };
    const folder = { ...space, func: Vorlix_FileCreateFunc.kNewCreateDir, name };
    const { new_file_2: made } = await this.ask<{ new_file_2: FileRecord }>("disk/filecreate", folder);
    let next = 0;
    const work = async (): Promise<void> => {
      // The counter is read and raised with no await in between, so no two workers get the same
      // index. With 7 contents the five workers take 0 to 4, and whichever ends first takes 5. A
      // worker stops at the first index past the end; with no contents only the folder is made.
      for (let at = next++; at < contents.length; at = next++) await this.send(made.file_id, String(at), contents[at]!);
    };
    // The first failure rejects the whole call, but it does not stop the other workers, which go
    // on taking files.
    await Promise.all(Array.from({ length: sideBySide }, work));
  }

  private async send(father_id: string, name: string, plain: Buffer): Promise<void> {
    const place = { space_id: this.spaceId, father_id };
    // A fresh key for each file. It goes along in the registration and again in the report, since
    // both are built from the same fields.
    const encry_key = randomBytes(16).toString("base64");
    const stored = sealPiece(plain, Buffer.alloc(storedSizeOf(plain.length)), { key: encry_key, cipher: "aes" });
    // These digests are of the plain bytes, whereas the header of the upload carries the MD5 of
    // the sealed ones. The two must not be swapped.
    const digests = { sha: digestOf("sha1", plain), md5: digestOf("md5", plain) };
    const file = { ...place, name, size: String(plain.length), encry_key };
    const { kNewCreateFile, kNewUploadResult } = Vorlix_FileCreateFunc;
    // The sealed length is stated beside the plain one, because the buffer is as long as
    // storedSizeOf says and not as the content.
    const sizes = { encry_size: String(stored.length), ...digests };
    const { dns, key, store_id } = await this.ask<Registration>("disk/filecreate", { ...file, ...sizes, func: kNewCreateFile });
    const body = this.converter.genCARGONRequestBody(key, digests.sha, { size: stored.length }, stored, 0, store_id);
    const headers = { "DATA-MD5": digestOf("md5", stored) };
    await this.road.read(`http://${dns}/cargon_handler/`, { method: "POST", headers, body });
    const report = { ...file, store_id, func: kNewUploadResult };
    // The file's own id comes only with this answer, and both reports after it name the file by
    // that id.
    const { new_file_2: made } = await this.ask<{ new_file_2: FileRecord }>("disk/filecreate", report);
    const holder = { net_addr: { ip: "127.0.0.1", port: 1, mac: "" }, file_id: made.file_id };
    await this.ask("disk/reportaddr", { ...holder, func: Vorlix_ReportAddrFunc.kReportDownloadFile });
    await this.ask("disk/newfilemgr", { ...place, file_ids: [made.file_id], func: Vorlix_NewFileMgrFunc.kReportFileMarkSync });
  }

  private async ask<Body>(cgi: string, fields: object): Promise<Body> {
    const { cookies, server } = this.drive;
    const cookie = Object.entries(cookies).map((pair) => pair.join("="));
    const headers = { "content-type": "application/x-www-form-urlencoded", cookie: cookie.join(";") };
    const url = `https://127.0.0.1:${server.nimbra_admin_port}/cgi-bin/${cgi}`;
    const sent = { method: "POST", headers, body: formOf(fields), authorityFile: server.cacert_path };
    const { head, body } = JSON.parse((await this.road.read(url, sent)).body.toString()) as { head: { ret: number }; body: Body };
    // A refusal can come inside a well-formed reply, so the code in the head is looked at before
    // the body is used.
    if (head.ret !== 0) throw new Error(`${cgi} answers ${head.ret}`);
    return body;
  }
}
