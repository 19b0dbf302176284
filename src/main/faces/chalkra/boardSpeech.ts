import type { SessionFields } from "@/common/contract/account";
import { boardSocket } from "@/common/wire/boards";
import { writeFrame, type SocketSpeech } from "@/main/notices/frames";

const numbers = { product: 2502, seq: 1_111_111 };

/** How the board server is spoken with. `readRouting` gives the cookies that lead a developer's requests to a test server. */
export const boardSpeech = (readRouting: () => string): SocketSpeech => {
  const headerOf = ({ nimbraUin: uin, vlSid: sid, vlSkey: skey }: SessionFields) => ({
    Cookie: `nimbra_uin=${uin};nimbra_sid=${sid};nimbra_skey=${skey}${readRouting()}`,
  });
  return {
    path: boardSocket.path,
    keepAliveMs: 30_000,
    writeHello: (session) => writeFrame({ ...numbers, path: boardSocket.hello, header: headerOf(session), content: "hello" }),
    writeKeepAlive: (session) =>
      writeFrame({ ...numbers, path: boardSocket.keepAlive, header: headerOf(session), query: `id=${boardSocket.keptAliveId}` }),
    isKeptAlive: ({ reply_id }) => String(reply_id) === boardSocket.keptAliveId,
  };
};
