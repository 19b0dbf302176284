/*
 * Two bare clients: one speaks to the Halyx link over a local socket, the other posts forms to the
 * drive server over HTTPS. The link comes first, since `signIn` asks it for the drive server's
 * address and for the codes that are traded for cookies. On the link each message is one line of
 * JSON; whatever arrives is kept in a list, and those who wait search it anew with each arrival.
 * Drive replies are read as text, and their ids keep every digit.
 */
import { readFileSync } from "node:fs";
import { Agent, request } from "node:https";
import { connect, type Socket } from "node:net";
import { createInterface } from "node:readline";
import { parse, stringify } from "lossless-json";
import type { AdminServerConfig } from "@/common/contract/mainService";
import type { LinkMessage } from "@/common/wire/halyxLink";
import { decipher, encipher } from "./halyx/cipher";
import type { StandinsFile } from "./profile";

type HalyxReply = { readonly ret: number; readonly data: Record<string, unknown> };
/**
 * Ids may be larger than a number can hold exactly: "12" becomes 12, while "9007199254740993"
 * becomes a BigInt instead of being rounded. BigInt throws on a fraction, so the replies must hold
 * whole numbers only.
 */
const parseExact = (digits: string): unknown => (Number.isSafeInteger(Number(digits)) ? Number(digits) : BigInt(digits));

type Arrived = { readonly name: string; readonly record: unknown; readonly wasEnciphered: boolean };

/** The client's end of the Halyx link, as bare as can be. */
export class LinkClient {
  /**
   * Nothing is taken out of it, so a message can still be found long after it came.
   */
  readonly arrived: Arrived[] = [];
  private readonly waiting = new Set<() => void>();
  private requests = 0;

  private constructor(
    private readonly socket: Socket,
    private readonly key: string,
  ) {
    // Node throws if a socket's error has no listener. The "close" that follows an error is what
    // makes the waiting calls fail.
    socket.on("error", () => {});
    createInterface({ input: socket }).on("line", (line) => {
      const message = JSON.parse(line) as LinkMessage;
      const wasEnciphered = "cipher" in message;
      const record: unknown = wasEnciphered ? JSON.parse(decipher(message.cipher, this.key)) : message.record;
      // Must come before the loop, as the waiting functions search this list.
      this.arrived.push({ name: message.name, record, wasEnciphered });
      for (const look of this.waiting) look();
    });
  }

  static async open({ halyxSocket, keys }: StandinsFile): Promise<LinkClient> {
    const socket = connect(halyxSocket);
    // Whichever event comes first settles it, so a socket that nobody listens on makes `open`
    // fail.
    await new Promise((done, fail) => socket.once("connect", done).once("error", fail));
    return new LinkClient(socket, keys.link);
  }

  /** The answer's record; fails with the text of a failure, or "closed" when the link is cut. */
  async ask(name: string, record: object = {}, isEncrypted = false): Promise<HalyxReply> {
    // The id is counted up per client and comes back in the answer's name, which is how an answer
    // is matched to its question: "halyx_getVid" asked first waits for a name that begins with
    // "halyx_getVid-a1".
    const id = `a${++this.requests}`;
    const sent = { ...record, ac_id: id, send_pipe: "halyx", is_encrypted: isEncrypted ? 1 : 0 };
    this.write(isEncrypted ? { name, cipher: encipher(JSON.stringify(sent), this.key) } : { name, record: sent });
    const { name: answer, record: reply } = await this.waitFor((message) => message.name.startsWith(`${name}-${id}`));
    if (answer.endsWith("-error")) throw new Error(reply as string);
    return reply as HalyxReply;
  }

  write(message: LinkMessage): void {
    // The line break ends the message. JSON escapes line breaks within texts, so no other can
    // occur.
    this.socket.write(`${JSON.stringify(message)}\n`);
  }

  waitFor(isWanted: (message: Arrived) => boolean): Promise<Arrived> {
    return new Promise((done, fail) => {
      const look = (): void => {
        const found = this.arrived.find(isWanted);
        if (!found) return;
        this.waiting.delete(look);
        done(found);
      };
      // Registered before the first look, so that a message that is already there both answers at
      // once and removes the entry again. Once it has been answered, a later "close" changes
      // nothing.
      this.waiting.add(look);
      this.socket.once("close", () => fail(new Error("closed")));
      look();
    });
  }

  close(): void {
    this.socket.destroy();
  }
}

/** A form as the client writes it: lists as repeated names, records as JSON, ids as bare digits wherever they stand. */
export const formOf = (fields: object): string =>
  Object.entries(fields)
    .map(([name, value]: [string, unknown]) => {
      // Texts go in as they are, without the quotes that JSON would add. The rest goes through
      // lossless-json, which writes a BigInt as plain digits where JSON.stringify would throw.
      const pair = (part: unknown): string =>
        `${name}=${encodeURIComponent(typeof part === "string" ? part : (stringify(part) ?? ""))}`;
      // With a list 1, 2 under `a` this gives a=1&a=2.
      return Array.isArray(value) ? value.map(pair).join("&") : pair(value);
    })
    .join("&");

export type DriveReply = { readonly text: string; readonly status: number; readonly ret: number | undefined };

/** Idle connections are given up long before the server does. */
const agent = new Agent({ keepAlive: true, timeout: 2_000 });

/** Posts forms to the drive server and keeps its cookies. */
export class DriveClient {
  cookies: Record<string, string> = {};

  constructor(readonly server: AdminServerConfig) {}

  /** Signs in as the member of a Halyx, the way the client does. */
  static async signIn(link: LinkClient): Promise<DriveClient> {
    const { data: server } = await link.ask("halyx_getHalyxAdminServerConfig");
    const client = new DriveClient(server as unknown as AdminServerConfig);
    await client.renew(link);
    return client;
  }

  /**
   * Can be called again at any time: the new cookies replace those of the same name. The reply is
   * handed back unchecked, so a refused login shows only in its `ret`.
   */
  async renew(link: LinkClient): Promise<DriveReply> {
    const { data } = await link.ask("halyx_getVid");
    const code = encodeURIComponent(`${String(data["code"])}|${String(data["vcode"])}`);
    return this.post("disk/login", `code=${code}&platform=linux&product=1&from=1&need_pwd=true`);
  }

  /** Answers the reply's body; fails with the result code as message. A name that begins with "/" is the whole path. */
  async ask<Body extends object>(name: string, fields: object): Promise<Body> {
    const { text, status, ret } = await this.post(name, formOf(fields));
    // Without a readable result code, as with an error page, the HTTP status becomes the message.
    if (ret !== 0) throw new Error(ret === undefined ? `status ${status}` : String(ret));
    return (parse(text, null, parseExact) as { body: Body }).body;
  }

  post(
    name: string,
    body: string,
    { contentType = "application/x-www-form-urlencoded", ca = readFileSync(this.server.cacert_path) as Buffer | undefined } = {},
  ): Promise<DriveReply> {
    const cookie = Object.entries(this.cookies)
      .map((pair) => pair.join("="))
      .join(";");
    return new Promise((done, fail) => {
      const posted = request(
        {
          host: this.server.nimbra_admin_address,
          port: this.server.nimbra_admin_port,
          path: name.startsWith("/") ? name : `/cgi-bin/${name}?r=1`,
          method: "POST",
          agent,
          ca,
          headers: { "content-type": contentType, cookie },
        },
        (response) => {
          // Keeps only the pair before the first semicolon and splits it at its first "=", so a
          // value may hold more of them: "a=b=c; Path=/" is kept as `a` with the value "b=c".
          for (const line of response.headers["set-cookie"] ?? []) {
            const [pair = ""] = line.split(";");
            this.cookies[pair.slice(0, pair.indexOf("="))] = pair.slice(pair.indexOf("=") + 1);
          }
          let text = "";
          response.setEncoding("utf8").on("data", (part: string) => (text += part));
          response.on("error", fail); // it may break off
          response.on("end", () => {
            // Matches only if the body begins with the head and its `ret`, without spaces between.
            // Anything else gives undefined rather than a failure, so callers of `post` can look
            // at the raw text and status.
            const ret = /^\{"head":\{"ret":(-?\d+)/.exec(text)?.[1];
            done({ text, status: response.statusCode ?? 0, ret: ret === undefined ? undefined : Number(ret) });
          });
        },
      );
      posted.on("error", fail);
      posted.end(body);
    });
  }
}
