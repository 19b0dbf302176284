/*
 * Keeps WebSocket clients and tells them of changes. Each frame from a client carries its cookies
 * and is judged anew: a good session puts the client among the listeners, a bad one takes it out.
 * Notices go to listeners only, picked by member, and pass through `push`, which skips silenced
 * clients. Injected faults can delay, replace or withhold an answer, or drop the connection.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { stringify } from "lossless-json";
import { WebSocketServer, type WebSocket } from "ws";
import { keptAliveCid, NotifyType, SocketRequest } from "@/common/wire/notices";
import { outOfSession } from "@/common/wire/session";
import type { Company, Member } from "../company/company";
import type { News } from "../company/news";
import { Space } from "../company/space";
import type { Faults } from "../faults";
import type { Journal } from "../journal";
import { countUnread } from "./messages";
import { readCookies } from "./readCookies";
import type { Sessions } from "./sessions";

/**
 * Just the parts of a client's frame that are read here; `query` is declared but plays no role in
 * the answer.
 */
type SentFrame = {
  readonly http: { readonly path: string; readonly header: Readonly<Record<string, string>>; readonly query: string };
};

/**
 * The socket on which members hear what has changed. A client says hello with its session; from then on it gets `{scene:
 * "notify", content}` with each notice in Base64, and answers to its own frames.
 */
export class NoticeSockets {
  /**
   * Opens no port of its own: connections come in through `accept`.
   */
  private readonly server = new WebSocketServer({ noServer: true });
  private readonly listeners = new Map<WebSocket, Member>();
  /** Neither hear nor say anything any more, though their connection stays. */
  private readonly silenced = new WeakSet<WebSocket>();

  constructor(
    private readonly sessions: Sessions,
    private readonly journal: Journal,
    private readonly faults: Faults,
    /** The frame that keeps a connection alive, and what is answered to it. */
    private readonly beat: { readonly path: string; readonly answer: object } = {
      path: SocketRequest.keepAlive,
      answer: { cid: keptAliveCid },
    },
  ) {}

  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.server.handleUpgrade(request, socket, head, (client) => {
      // An "error" event without a listener would be thrown and could end the process.
      client.on("error", () => {});
      client.on("close", () => this.listeners.delete(client));
      client.on("message", (data: Buffer) => {
        if (!this.silenced.has(client)) void this.answer(client, data.toString());
      });
    });
  }

  /** To everybody whom it reaches, the one who did it among them. */
  tell(company: Company, { notifyType = NotifyType.drive, type, by, place, reaches, file, more }: News): void {
    const space = place instanceof Space ? place : place?.space;
    for (const [client, member] of this.listeners) {
      // Clients of all companies share one map. Comparing the member itself, not just its `vid`,
      // keeps out those of another company that has the same number.
      if (company.member(member.vid) !== member || !reaches(member)) continue;
      const detail = { type, room_id: space?.id, msg_detail: { oper_vid: by, ...(file && { msg_file: file }), ...more } };
      this.push(client, {
        notify_type: notifyType,
        corp_id: company.id,
        room_id: space?.id,
        new_num: space ? countUnread(space, member) : 0,
        silent: space?.mutedBy.has(member.vid),
        self_op: by === member.vid ? "1" : "0",
        msg_detail: stringify(detail),
      });
    }
  }

  /** Answers how many of the member's clients were there to get it. */
  send(to: Member, notice: object): number {
    // Silenced clients are left out before counting, as `push` would drop their notice without a
    // word.
    const clients = [...this.listeners].filter(([client, member]) => member === to && !this.silenced.has(client));
    for (const [client] of clients) this.push(client, notice);
    return clients.length;
  }

  /**
   * Either way touches only the clients connected at this moment; "cut" includes those that have
   * not said hello.
   */
  break(how: "cut" | "silence"): void {
    for (const client of this.server.clients) {
      if (how === "cut") client.terminate();
      else this.silenced.add(client);
    }
  }

  private push(client: WebSocket, notice: object): void {
    if (this.silenced.has(client)) return;
    // Company ids are bigints, on which `JSON.stringify` throws, so the notice itself is written
    // by lossless-json. The outer record holds only strings.
    client.send(JSON.stringify({ scene: "notify", content: Buffer.from(stringify(notice) ?? "").toString("base64") }));
  }

  private async answer(client: WebSocket, text: string): Promise<void> {
    const { path, header } = (JSON.parse(text) as SentFrame).http;
    const cookies = readCookies(header["cookie"] ?? header["Cookie"] ?? "");
    const name = path.slice(1);
    const misdeed = this.faults.take("drive", name);
    if (misdeed?.kind === "delay") await delay(misdeed.delayMs);
    // Looked up after the delay, so a session that ended meanwhile no longer counts.
    const session = this.sessions.find(cookies);
    if (misdeed?.kind === "runOut") this.sessions.end(session?.member);
    // `session` still holds the one just ended, so a session that ran out has to be ruled out by
    // the fault's kind.
    const isSound = session && misdeed?.kind !== "runOut";
    const ret = misdeed?.kind === "ret" ? misdeed.ret : isSound ? 0 : outOfSession;
    const answer = misdeed?.kind === "cut" || misdeed?.kind === "silence" ? misdeed.kind : String(ret);
    const vid = session ? String(session.member.vid) : "";
    // Written before the faults below return, so frames that get no answer are in the journal as
    // well.
    this.journal.add({ peer: "drive", name, vid, sent: text, cookies, answer, refusal: "" });
    if (answer === "cut") return client.terminate();
    // Only this frame goes unanswered: the client is not added to `silenced` and stays a listener
    // if it was one.
    if (answer === "silence") return;
    if (ret === 0 && session) this.listeners.set(client, session.member);
    else this.listeners.delete(client);
    const content = ret === 0 && path === this.beat.path ? this.beat.answer : { head: { ret } };
    // The content is JSON within JSON, so a client has to parse twice. A "text" fault replaces the
    // whole frame, but the listeners have been updated by then.
    client.send(misdeed?.kind === "text" ? misdeed.text : JSON.stringify({ scene: "", content: JSON.stringify(content) }));
  }
}
