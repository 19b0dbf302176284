import { createCipheriv, createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { request, type ClientRequest, type IncomingHttpHeaders, type IncomingMessage } from "node:http";
import { request as secureRequest } from "node:https";
import { buffer } from "node:stream/consumers";
import type { AdminServerConfig } from "@/common/contract/mainService";
import { storageOrigin } from "@/common/packageFacts";
import { CargonConverter } from "@/common/wire/cargonConverter";
import { Vorlix_DownloadFunc, Vorlix_FileCreateFunc as Func } from "@/common/wire/files";
import type { DriveClient } from "../clients.fixture";

export type Registration = {
  readonly dns: string;
  readonly key: string;
  readonly store_id: string;
  readonly is_exist: boolean;
};

export type FileRecord = Readonly<Record<"file_id" | "store_id" | "name" | "md5" | "sha" | "encry_key", string>> & {
  readonly size: number;
  readonly encry_size: number;
};

const digestOf = (algorithm: "md5" | "sha1", bytes: Uint8Array): string => createHash(algorithm).update(bytes).digest("hex");

/** A file on its way to storage, as bare as can be: one request a step, no repetition. */
export class BareUpload {
  readonly key = randomBytes(16).toString("base64");
  readonly stored: Buffer;
  private readonly digests: { readonly sha: string; readonly md5: string };
  registration!: Registration;
  /** Pages send their blocks to the drive server's own address. */
  isFromPage = false;
  private readonly converter = new CargonConverter();

  constructor(
    public drive: DriveClient,
    private readonly place: { readonly space_id: string; readonly father_id: string; readonly name: string },
    readonly plain: Buffer,
    cipher = "aes-128-cbc",
  ) {
    const pieces = Array.from({ length: Math.ceil(plain.length / 1_048_560) }, (_, at) => {
      const keyBytes = Buffer.from(this.key, "base64");
      const sealing = createCipheriv(cipher, keyBytes, keyBytes);
      return [sealing.update(plain.subarray(at * 1_048_560, (at + 1) * 1_048_560)), sealing.final()];
    });
    this.stored = Buffer.concat(pieces.flat());
    this.digests = { sha: digestOf("sha1", plain), md5: digestOf("md5", plain) };
  }

  async register(): Promise<Registration> {
    const { plain, stored, key: encry_key } = this;
    const sizes = { size: String(plain.length), encry_size: String(stored.length) };
    const sent = { func: Func.kNewCreateFile, ...this.place, ...sizes, ...this.digests, encry_key };
    this.registration = await this.drive.ask("disk/filecreate", sent);
    return this.registration;
  }

  /** Sends stored bytes; answers where to go on. Fails with "User-ReturnCode", else the status. */
  async send(
    offset: number,
    data = this.stored.subarray(offset, offset + 1_048_576),
    md5 = digestOf("md5", data),
  ): Promise<{ end: boolean; nextOffset: number }> {
    const { dns, key, store_id: storeId } = this.registration;
    const { stored, digests } = this;
    const body = this.converter.genCARGONRequestBody(key, digests.sha, { size: stored.length }, data, offset, storeId);
    const options = { method: "POST", headers: { "DATA-MD5": md5 }, agent: false };
    const { nimbra_admin_port: port, cacert_path: authority } = this.drive.server;
    const sending = this.isFromPage
      ? secureRequest(`https://127.0.0.1:${port}/cargon_handler/`, { ...options, ca: readFileSync(authority) })
      : request(`http://${dns}/cargon_handler/`, options);
    const reply = await answerTo(sending.end(body));
    if (reply.status !== 200) throw new Error(String(reply.headers["user-returncode"] ?? reply.status));
    return this.converter.parseCARGONResponse(reply.bytes, storeId);
  }

  async sendAll(): Promise<void> {
    for (let at = { end: false, nextOffset: 0 }; !at.end;) at = await this.send(at.nextOffset);
  }

  /** `more`: what a new version says of the one that it replaces. */
  report(more: object = {}): Promise<{ new_file_2: FileRecord; update_conflict?: boolean; conflict_file_2?: FileRecord }> {
    const { store_id } = this.registration;
    const sent = { func: Func.kNewUploadResult, ...this.place, size: String(this.plain.length), encry_key: this.key, store_id };
    return this.drive.ask("disk/filecreate", { ...sent, ...more });
  }
}

type Answer = { readonly status: number; readonly headers: IncomingHttpHeaders; readonly bytes: Buffer };

async function answerTo(sent: ClientRequest): Promise<Answer> {
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  return { status: response.statusCode ?? 0, headers: response.headers, bytes: await buffer(response) };
}

/** Fetches what is stored of a file, at the company's own server. `query` comes behind the address. */
export async function download(
  drive: DriveClient,
  { file_id, store_id }: { readonly file_id: string; readonly store_id?: string },
  { range = "", query = "", hasCookie = true } = {},
): Promise<Answer> {
  const asked = { func: Vorlix_DownloadFunc.kNewDownload, file_id, ...(store_id && { store_id }) };
  const { item } = await drive.ask<{ item: Record<"url" | "cookie_name" | "cookie_value", string> }>("disk/download", asked);
  const { nimbra_admin_address: host, nimbra_admin_port: port, cacert_path: authority }: AdminServerConfig = drive.server;
  const url = item.url.replace(storageOrigin, `https://${host}:${port}`) + query;
  const headers = {
    ...(range && { range: `bytes=${range}` }),
    ...(hasCookie && { cookie: `${item.cookie_name}=${item.cookie_value}` }),
  };
  return answerTo(secureRequest(url, { ca: readFileSync(authority), agent: false, headers }).end());
}
