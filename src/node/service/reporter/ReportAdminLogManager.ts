/*
 * Sends entries for the operation log and notices of forwarded documents without making the caller
 * wait. Both public methods note the call in the program's log and pass their request to `send`,
 * where failures end as a log line. Callers therefore never learn whether an entry arrived.
 */
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { Vorlix_ReportForwardType } from "@/common/wire/files";
import { disk, Vorlix_ReportAdminLogReq, Vorlix_ReportForwardReq } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** Enters what members do into the company's operation log. */
export class ReportAdminLogManager implements ServiceOf<"ReportAdminLogManager"> {
  private readonly log = new Logger("ReportAdminLogManager");

  constructor(private readonly signIn: SignIn) {}

  /**
   * An empty `vid` or `corpId` is replaced by that of the signed-in member; an empty file or
   * document id is sent as it is.
   */
  reportAdminLog(logType: number, vid = "", corpId = "", fileId = "", docId = ""): void {
    const entry = { log_type: logType, vid: vid || this.signIn.vid, corp_id: corpId || this.signIn.corpId };
    this.log.info(`begin reportAdminLog logType: ${logType}, vid: ${entry.vid}, corpId: ${entry.corp_id}`);
    this.send("reportAdminLog", () =>
      disk.reportadminlog(this.signIn.rest, new Vorlix_ReportAdminLogReq({ ...entry, file_id: fileId, doc_id: docId })),
    );
  }

  /** The share code opens the document: it goes to the server, not into the log. */
  reportForward(docId: string, docTitle: string, shareCode: string): void {
    // Read at the call, before the request is put off, so the notice names the member who was
    // signed in then.
    const { vid, corpId } = this.signIn;
    this.log.info(`begin reportForward docId: ${docId}, title: ${docTitle}, vid: ${vid}, corpId: ${corpId}`);
    const type = Vorlix_ReportForwardType.kGenShareCodeFromDisk;
    this.send("reportForward", () =>
      disk.reportforward(
        this.signIn.rest,
        new Vorlix_ReportForwardReq({ type, doc_id: docId, doc_title: docTitle, vid, share_code: shareCode }),
      ),
    );
  }

  private send(name: string, request: () => Promise<unknown>): void {
    // Starting from a resolved promise turns an error thrown while the request is being built into
    // a rejection, so the same `catch` gets it and the caller is not disturbed.
    Promise.resolve()
      .then(request)
      .catch((error: unknown) => this.log.error(`${name} error:`, error));
  }
}
