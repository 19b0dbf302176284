/*
 * Turns calls about feedback into requests to the server under the member's session. Reports and
 * chat messages share one request type, which `write` fills and whose `func` selects the
 * operation. Pictures take two steps: `upload` gives an address, which goes into a report and
 * which `getImage` later turns into a data URL. `getImage` and `sendAjax` build the request path
 * from their arguments, so both check them before they post.
 */
import { release } from "node:os";
import type { ServiceOf } from "@/common/contract/calls";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import { Vorlix_FeedbackFunc as Func } from "@/common/wire/feedback";
import { FeedbackClientType } from "@/common/wire/reports";
import {
  feedback,
  Vorlix_FeedbackFileBase,
  Vorlix_FeedbackFileReq,
  Vorlix_FeedbackMgrReq,
} from "@/node/model/logic_model/feedback";
import type { SignIn } from "@/node/service/login/SignIn";

type Service = ServiceOf<"FeedbackManager">;

const uploadTimeoutMs = 300_000;

/** What the member tells the maker's support: records of faults, and a chat about them. */
export class FeedbackManager implements Service {
  constructor(
    private readonly signIn: Pick<SignIn, "rest" | "corpId" | "vid">,
    private readonly getServer: () => Promise<AdminServerAddress>,
    private readonly logs: Pick<ServiceOf<"LoggerUploaderServer">, "upload">,
  ) {}

  async getFeedbackList(): ReturnType<Service["getFeedbackList"]> {
    const { msgs } = await feedback.list(this.signIn.rest, this.write(Func.kGetFeedbackList));
    return { msgs };
  }

  async addFeedback(record: Parameters<Service["addFeedback"]>[0]): Promise<{ readonly id: string }> {
    const { id } = await feedback.add(this.signIn.rest, this.write(Func.kAddFeedback, record));
    return { id };
  }

  async getList({ after = "" }: { readonly after?: string }): ReturnType<Service["getList"]> {
    const { msgs, unread } = await feedback.messages(this.signIn.rest, this.write(Func.kGetMessageList, { after }));
    return { msgs, unread };
  }

  async getUnreadCount(query: { readonly after?: string }): Promise<number> {
    // The count comes with the message list, so asking for it fetches the list as well; `after`
    // limits both in the same way.
    return (await this.getList(query)).unread;
  }

  async addcase(message: Parameters<Service["addcase"]>[0]): Promise<{ readonly id: string }> {
    const { id } = await feedback.add(this.signIn.rest, this.write(Func.kAddMessage, message));
    return { id };
  }

  /**
   * `content` is the picture as base64 text, not raw bytes. An answer without an address counts as
   * a failure, since a report could not refer to the picture.
   */
  async upload(name: string, content: string): Promise<string> {
    const { rest, corpId: corpid, vid } = this.signIn;
    const cli_type = OSUtils.isMacOs() ? FeedbackClientType.MAC : FeedbackClientType.WIN;
    const base = new Vorlix_FeedbackFileBase({ corpid, vid, cli_type, ver: version, device_info: release() });
    const request = new Vorlix_FeedbackFileReq({ file_content: content, file_name: name, base });
    const { url } = await feedback.upload(rest, request, { timeoutMs: uploadTimeoutMs });
    if (!url) throw new Error("the server has kept no picture");
    return url;
  }

  /** The session goes along, so no other server is asked. */
  async getImage(address: string, kind = "image/png"): Promise<string> {
    const { url: server } = await this.getServer();
    // A relative address is resolved against the server and passes the check below; an absolute
    // one keeps its own origin and passes only if scheme, host and port agree.
    const { origin, pathname, searchParams } = new URL(address, server);
    if (origin !== new URL(server).origin) throw new Error(`the picture lies on another server, ${origin}`);
    // `/cgi-bin/feedback/pic?id=7` becomes the path `feedback/pic` with the form `{ id: "7" }`. Of
    // a query name that occurs twice, the last value is kept.
    const path = pathname.replace(/^\/(?:cgi-bin\/)?/, "");
    // The reply must come as bytes: the check below accepts only a Buffer, and decoding to text
    // would spoil the picture.
    const raw = { slient: true, responseType: "arraybuffer" } as const;
    const reply = await this.signIn.rest.post(path, Object.fromEntries(searchParams), undefined, raw);
    if (!Buffer.isBuffer(reply?.data)) throw new Error("the server has sent no picture");
    return `data:${kind};base64,${reply.data.toString("base64")}`;
  }

  uploadLog(dayCount?: number): Promise<void> {
    return this.logs.upload("", dayCount);
  }

  async sendAjax(name: string, form: Readonly<Record<string, unknown>> = {}): Promise<unknown> {
    // Only word characters pass, so a name can't hold a slash or dots and the request stays under
    // `feedback/`.
    if (!/^\w+$/.test(name)) throw new Error(`"${name}" names no request about feedback`);
    return (await this.signIn.rest.post(`feedback/${name}`, form))?.body;
  }

  private write(func: number, fields: Partial<Vorlix_FeedbackMgrReq> = {}): Vorlix_FeedbackMgrReq {
    const { corpId: corp_id, vid } = this.signIn;
    // `fields` is spread first, so a `func`, `corp_id` or `vid` in it can't replace the ones set
    // here.
    return new Vorlix_FeedbackMgrReq({ ...fields, func, corp_id, vid });
  }
}
