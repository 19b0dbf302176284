import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { SessionFields } from "@/common/contract/account";
import { buildInfo } from "@/common/packageFacts";
import { SocketRequest } from "@/common/wire/notices";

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

type Sending = { readonly path: string; readonly header: object; readonly query: string; readonly content?: string };

const writeFrame = ({ path, header, query, content }: Sending): string =>
  JSON.stringify({
    cmd: 0,
    product: 0,
    seq: 1_111_112,
    http: { method: "POST", path, header: { HOST: buildInfo.driveHost, ...header }, query },
    content,
  });

/** Binds the socket to the member's session. */
export function writeHello({ vlSid: sid, nimbraUin: uin, vlSkey: skey, vlUinPwd: password }: SessionFields): string {
  const own = `nimbra_sid=${sid};nimbra_uin=${uin};nimbra_skey=${skey};nimbra_pwd=${password}`;
  const cookie = `${own};scrivo_sid=${sid};scrivo_vid=${uin};scrivo_skey=${skey}`;
  const query = `func=${password ? 3 : 2}&sid=${sid}`;
  return writeFrame({ path: SocketRequest.hello, header: { cookie }, query, content: "hello" });
}

export function writeKeepAlive({ vlSid: sid, nimbraUin: uin, vlSkey: skey }: SessionFields): string {
  const Cookie = `nimbra_sid=${sid};nimbra_uin=${uin};nimbra_skey=${skey}`;
  return writeFrame({ path: SocketRequest.keepAlive, header: { Cookie }, query: `func=2&sid=${sid}` });
}
