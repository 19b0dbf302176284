/*
 * Measures the drive client in two ways: requests a second over HTTPS to a server process, beside
 * Node's bare HTTPS client, and the time to turn a large JSON reply into records, beside the exact
 * JSON parser alone. For the requests, two child processes are started from one program, a server
 * and a shell that the client reaches through a channel. The server has to announce its
 * certificate and port before the shell can be configured. Reading needs neither of them and works
 * on a string in memory.
 */
import { fork } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { Agent, request as requestBare } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { parse, parseNumberAndBigInt } from "lossless-json";
import { entryFile } from "@/common/entryFile";
import { Channel } from "@/common/ipc/Channel";
import { MsgType } from "@/common/ipc/MsgType";
import { setLogSink } from "@/common/logsink";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import { createInvokeShell } from "@/node/lib/invoke";
import { bigIntSafeJsonStringify } from "@/common/bigIntSafeJson";
import { disk, Vorlix_HomeReq, Vorlix_NewFileMgrRsp } from "@/node/model/logic_model/disk";
import { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { encodeForm } from "@/common/encodeForm";
import { RestManager } from "@/node/service/rest/RestManager";
import { median, type Figure } from "./figure";

/**
 * For the requests round 0 is left out, so fourteen count; for reading all fifteen do.
 */
const rounds = 15;
const requests = 500;
const sideBySide = 10;
const files = 10_000;

/** The client of the drive service, against the libraries on which it stands. */
export async function* measureClient(): AsyncGenerator<Figure> {
  yield* measureRequests();
  yield* measureReading();
}

async function* measureRequests(): AsyncGenerator<Figure> {
  const folder = await mkdtemp(join(tmpdir(), "nb-client-"));
  // Started without an argument this program is the server, and with a configuration as its
  // argument it is the shell.
  const program = fileURLToPath(entryFile("benchDrivePeer"));
  const server = fork(program);
  const { authority, port } = await new Promise<{ authority: string; port: number }>((ready) =>
    new Channel(server).on(MsgType.MSG_APP_READY, ready),
  );
  const cacert_path = join(folder, "authority.pem");
  // The configuration only names this file, so it is written before the shell that gets the path
  // is started.
  await writeFile(cacert_path, authority);
  const config = { nimbra_enable_ssl: true, nimbra_admin_address: "127.0.0.1", nimbra_admin_port: port, cacert_path };
  const shell = fork(program, [JSON.stringify(config)]);
  try {
    setLogSink(() => {}, process.pid); // a log line's way to the shell is measured with the runtime
    const rest = connect(new Channel(shell));
    const request = new Vorlix_HomeReq({ vid: "1688850123456789012", corpid: "1970324956094061" });
    const through = () => disk.home(rest, request);
    // The bare client sends the same request in the same encoding, made once and outside the
    // measured time.
    const form = encodeForm(request.convertToBigIntSafeJsonObject());
    // Kept-alive connections are used again, so the bare side doesn't pay for a TLS handshake with
    // every request.
    const agent = new Agent({ ca: authority, keepAlive: true });
    const headers = { "content-type": "application/x-www-form-urlencoded" };
    const url = `https://127.0.0.1:${port}/cgi-bin/disk/home`;
    const bare = (): Promise<string> =>
      new Promise((resolve, reject) => {
        // Settles only when the whole reply has been read as text, so each request is counted to
        // its end.
        const sending = requestBare(url, { method: "POST", agent, headers }, (reply) => text(reply).then(resolve, reject));
        sending.on("error", reject).end(form);
      });

    const ours: number[] = [];
    const shares: number[] = [];
    for (let round = 0; round < rounds; round += 1) {
      const bareRate = await requestsPerSecond(bare);
      const rate = await requestsPerSecond(through);
      if (round === 0) continue; // warms both up
      ours.push(rate);
      shares.push(rate / bareRate);
    }
    yield { name: "requests a second to the drive service", value: median(ours), unit: "requests" };
    yield { name: "  against the bare HTTP client", value: median(shares), unit: "times", least: 0.7 };
  } finally {
    // Disconnecting closes the channel to each child and sends it no signal.
    for (const peer of [server, shell]) peer.disconnect();
    await rm(folder, { recursive: true });
  }
}

/**
 * Makes a client with a fixed session and with partners that do nothing, so that only the way of a
 * request through shell and road is left to measure.
 */
function connect(channel: Channel): RestManager {
  const session = {
    vlUin: "1",
    nimbraUin: "1",
    vlSid: "s",
    vlSkey: "k",
    vlDataTicket: "t",
    vlHxticket: "h",
    vlUinPwd: "",
    corpId: "7",
    vid: "1",
  };
  return new RestManager({
    account: { session, update: async () => {} },
    invokeShell: createInvokeShell(channel),
    // Answers that no new session was had, so no renewal can slip into a measurement.
    renewSession: async () => false,
    statusManager: { updateOnlineStatus() {}, updateOnlineStatusDelay() {} },
    sseManager: { broadcast() {} },
    road: new HttpRoad(new Proxy(async () => ({}))),
    getUserAgent: async () => "Nimbra",
    onCertificateError() {},
  });
}

async function requestsPerSecond(send: () => Promise<unknown>): Promise<number> {
  let left = requests;
  const from = performance.now();
  await Promise.all(
    Array.from({ length: sideBySide }, async () => {
      // Test and decrement are one step without an await, so exactly 500 requests go out however
      // the ten workers take turns. A worker that finds none left ends.
      while (left-- > 0) await send();
    }),
  );
  // 500 requests in 2,000 ms give 250 a second.
  return (requests / (performance.now() - from)) * 1000;
}

/** Ids that a number would round, as a real server's are. */
async function* measureReading(): AsyncGenerator<Figure> {
  const listed = Array.from({ length: files }, (_, at) => {
    // Counted up as BigInt: at this size neighbouring doubles lie 256 apart, so most of these ids
    // would fall together as numbers.
    const id = String(1_688_850_123_456_789_000n + BigInt(at));
    const ids = {
      seq_id: id,
      creater_vid: id,
      update_vid: id,
      file_id: `i.${id}_f`,
      store_id: `st.${id}`,
      space_id: "s.1_d",
      father_id: "s.1_d",
    };
    return new Vorlix_FileInfo({ ...ids, name: `报告 ${at}.docx`, size: String(at), sha: "5".repeat(40), md5: "a".repeat(32) });
  });
  // The reply is built once, before the rounds, so writing it is in neither figure.
  const reply = bigIntSafeJsonStringify({ body: new Vorlix_NewFileMgrRsp({ files: listed }).convertToBigIntSafeJsonObject() });
  const exact: number[] = [];
  const ours: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    exact.push(millisecondsOf(() => parse(reply, null, parseNumberAndBigInt)));
    ours.push(
      millisecondsOf(() => {
        // Both steps belong to the time: parsing the text and making records of the parsed body.
        const { body } = Vorlix_NewFileMgrRsp.restTransformResponse(reply) as { body: unknown };
        Vorlix_NewFileMgrRsp.createFromBigIntSafeJsonObject(body);
      }),
    );
  }
  yield { name: "reading a reply of 10,000 files into records", value: median(ours), unit: "ms" };
  // Here the two medians are divided, unlike the requests, where each round gives a ratio of its
  // own. 60 ms against 40 ms would be 1.5, the limit.
  yield { name: "  against the exact JSON reader alone", value: median(ours) / median(exact), unit: "times", most: 1.5 };
}

function millisecondsOf(read: () => void): number {
  const from = performance.now();
  read();
  return performance.now() - from;
}
