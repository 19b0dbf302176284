/**
 * Stands for the drive server, or with its address as argument for the shell, so that their work is not counted as the
 * client's. Ends with its parent.
 */
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import type { AdminServerConfig } from "@/common/contract/mainService";
import { Channel } from "@/common/ipc/Channel";
import { MsgType, type InvokeRequest } from "@/common/ipc/MsgType";
import { issueServerCertificate } from "../standins/certificates";

const channel = new Channel(process);
// Without this the listening server would keep the process alive after its parent has gone.
process.once("disconnect", () => process.exit());
const [, , config] = process.argv;
if (config) answerAsShell(JSON.parse(config) as AdminServerConfig);
else await serve();

async function serve(): Promise<void> {
  const { certificate, key, authority } = await issueServerCertificate();
  const reply = JSON.stringify({ head: { ret: 0, msg: "" }, body: { account: { uin: 1, nickname: "Li" }, corp_list: [] } });
  const server = createServer({ cert: certificate, key }, (request, response) => {
    // The body is read and thrown away, since "end" comes only when the request has been consumed;
    // without resume() no reply would be sent.
    request.resume().on("end", () => response.writeHead(200, { "content-type": "application/json" }).end(reply));
  });
  // Port 0 lets the system choose a free one. It is known only once the server listens, so the
  // parent is told from here, together with the authority that issued the certificate.
  server.listen(0, "127.0.0.1", () => {
    const { port } = server.address() as AddressInfo;
    channel.send(MsgType.MSG_APP_READY, { authority, port });
  });
}

function answerAsShell(server: AdminServerConfig): void {
  const answers: Readonly<Record<string, unknown>> = {
    "mainService.getAllCookie": { language: "en", client_theme: "light", deviceId: "bench", mainWindowBounds: "0,0,1200,640" },
    "mainService.halyx_getHalyxAdminServerConfig": server,
  };
  // The answer carries the seq of its request, by which the two can be matched. A method not in
  // the table gets an undefined result.
  channel.on<InvokeRequest>(MsgType.MSG_NODESVR_INVOKE_REQUEST, ({ method, seq }) =>
    channel.send(MsgType.MSG_NODESVR_INVOKE_RESPONSE, { seq, result: answers[method] }),
  );
}
