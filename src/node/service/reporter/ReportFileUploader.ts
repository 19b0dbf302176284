/*
 * Posts a gzipped file with facts about the program and the device as a form. `upload` reads and
 * zips a file from the disk and swallows errors, while `send` takes content that is already zipped
 * and throws, so its callers decide what a failure means. The address picks the way: the drive
 * server's own goes through the signed-in client, another one through a plain request.
 */
import { readFile } from "node:fs/promises";
import { release } from "node:os";
import { basename } from "node:path";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { Logger } from "@/common/logsink";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import { FeedbackClientType, feedbackPath } from "@/common/wire/reports";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { encodeForm } from "@/common/encodeForm";

/**
 * `zipped` must already be gzip data; `send` encodes it but does not compress it.
 */
export type ReportFile = { readonly name: string; readonly zipped: Buffer; readonly deviceInfo: string };

type DriveClient = RestClient & { getAdminServerConfigBashUrl(): Promise<string> };

const uploadTimeoutMs = 300_000;

/** Sends files that help to find a fault to the drive service. */
export class ReportFileUploader {
  private readonly log = new Logger("ReportFileUploader");

  constructor(
    private readonly rest: DriveClient,
    private readonly account: Pick<LoginAccount, "session">,
    private readonly road: Pick<HttpRoad, "read">,
  ) {}

  /** A failure is logged, and nobody hears of it. */
  async upload(path: string): Promise<void> {
    this.log.info(`start upload ${path}`);
    try {
      // The file is held in memory whole, and base64 later adds a third: 3 bytes become 4
      // characters.
      const zipped = await promisify(gzip)(await readFile(path));
      await this.send({ name: basename(path), zipped, deviceInfo: release() });
    } catch (error) {
      this.log.warn(`upload fail ${path} `, error);
    }
  }

  /** To another address than the drive server's own goes no session. */
  async send({ name, zipped, deviceInfo }: ReportFile, address = feedbackPath): Promise<void> {
    const { corpId, vid } = this.account.session;
    // Both ways below send this same form. `BigInt` keeps ids exact beyond 2^53 and throws if one
    // is not a whole number.
    const form = {
      file_content: zipped.toString("base64"),
      file_name: name,
      base: {
        product_id: 1,
        function_id: 1,
        corpid: BigInt(corpId),
        vid: BigInt(vid),
        cli_type: OSUtils.isMacOs() ? FeedbackClientType.MAC : FeedbackClientType.WIN,
        ver: version,
        device_info: deviceInfo,
        file_type: 1,
      },
    };
    const server = await this.rest.getAdminServerConfigBashUrl();
    // A relative address is resolved against the server, a full one replaces it.
    const { origin, pathname, search, href } = new URL(address, server);
    // `origin` has no path and no closing slash, so `server` has to be written the same way to
    // match.
    if (origin === server) {
      // The client takes paths without the leading part: "/cgi-bin/report?a=1" is passed as
      // "report?a=1".
      const reply = await this.rest.post(pathname.replace(/^\/(?:cgi-bin\/)?/, "") + search, form, undefined, {
        timeoutMs: uploadTimeoutMs,
      });
      // An answer without a body counts as a failure, or the file would be logged as delivered.
      if (!reply?.body) throw new Error("the session has run out");
    } else {
      const headers = { "content-type": "application/x-www-form-urlencoded" };
      const request = { method: "POST", headers, body: encodeForm(form), timeoutMs: uploadTimeoutMs };
      const { status } = await this.road.read(href, request);
      // Redirects fail too: 299 still passes, 302 throws.
      if (status >= 300) throw new Error(`the server answered with status ${status}`);
    }
    this.log.info("upload res ", name);
  }
}
