import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { SessionFields } from "@/common/contract/account";
import { buildInfo } from "@/common/packageFacts";
import { keptAliveCid, noticeSocketPath, SocketRequest } from "@/common/wire/notices";

export type JsonRecord = Readonly<Record<string, unknown>>;

/** Ids keep all their digits, as texts. What is no record counts as an empty one. */
export function parseJSON(text: unknown, onFailure: (error: unknown) => void = () => {}): JsonRecord {
  try {
    const value = typeof text === "string" && text !== "" ? parseWithTextIds(text) : {};
    return typeof value === "object" && value !== null ? (value as JsonRecord) : {};
  } catch (error) {
    onFailure(error);
    return {};
  }
}

type Sending = {
  readonly path: string;
  readonly header: object;
  readonly query?: string;
  readonly content?: string;
  readonly product?: number;
  readonly seq?: number;
};

export const writeFrame = ({ path, header, query, content, product = 0, seq = 1_111_112 }: Sending): string =>
  JSON.stringify({
    cmd: 0,
    product,
    seq,
    http: { method: "POST", path, header: { HOST: buildInfo.driveHost, ...header }, query },
    content,
  });

/** How a server's socket is spoken with. */
export type SocketSpeech = {
  /** Below the server's address. */
  readonly path: string;
  readonly keepAliveMs: number;
  /** Binds the socket to the member's session. */
  writeHello(this: void, session: SessionFields): string;
  writeKeepAlive(this: void, session: SessionFields): string;
  /** Whether that is the answer to a keep-alive. */
  isKeptAlive(this: void, answer: JsonRecord): boolean;
};

/** Of the drive's notices. */
export const driveSpeech: SocketSpeech = {
  path: noticeSocketPath,
  keepAliveMs: 300_000,
  writeHello({ vlSid: sid, nimbraUin: uin, vlSkey: skey, vlUinPwd: password }) {
    const own = `nimbra_sid=${sid};nimbra_uin=${uin};nimbra_skey=${skey};nimbra_pwd=${password}`;
    const cookie = `${own};scrivo_sid=${sid};scrivo_vid=${uin};scrivo_skey=${skey}`;
    const query = `func=${password ? 3 : 2}&sid=${sid}`;
    return writeFrame({ path: SocketRequest.hello, header: { cookie }, query, content: "hello" });
  },
  writeKeepAlive({ vlSid: sid, nimbraUin: uin, vlSkey: skey }) {
    const Cookie = `nimbra_sid=${sid};nimbra_uin=${uin};nimbra_skey=${skey}`;
    return writeFrame({ path: SocketRequest.keepAlive, header: { Cookie }, query: `func=2&sid=${sid}` });
  },
  isKeptAlive: ({ cid }) => String(cid) === keptAliveCid,
};
