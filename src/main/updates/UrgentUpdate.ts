import { Logger } from "@/common/logsink";
import type { HttpRoad } from "@/common/node/HttpRoad";
import type { Dialogs } from "@/desktop/types";

const platform = 7;

/** Asks whether the running version is known to be broken. It needs nothing that may be broken itself: no session, no service. */
export class UrgentUpdate {
  private readonly log = new Logger("UrgentUpdate");
  private isShown = false;

  constructor(
    private readonly address: string,
    private readonly version: string,
    private readonly road: Pick<HttpRoad, "read">,
    private readonly dialogs: Pick<Dialogs, "messageBox">,
  ) {}

  /** Never fails: the next query comes as planned. */
  async check(): Promise<void> {
    try {
      const form = new URLSearchParams({ client_info: JSON.stringify({ cli_ver: this.version, platform }), func: "2" });
      const headers = { "content-type": "application/x-www-form-urlencoded" };
      const request = { method: "POST", headers, body: form.toString(), timeoutMs: 30_000, mostBytes: 65_536 };
      const { status, body } = await this.road.read(this.address, request);
      if (status !== 200) throw new Error(`cgi return error code : ${status}`);
      const answer = JSON.parse(body.toString()) as { readonly body?: { readonly has_bug?: boolean } };
      if (answer.body?.has_bug !== true || this.isShown) return;
      this.isShown = true;
      await this.dialogs.messageBox(null, {
        type: "none",
        title: "提示",
        icon: "nimbra",
        message: "Nimbra遇到异常无法正常运行，请到官网下载最新版Halyx安装恢复使用",
      });
    } catch (error) {
      this.log.warn("UrgentUpdate", error);
    }
  }
}
