/*
 * Runs the client against two local servers, one plain and one with TLS, to check what it sends,
 * how it renews a session and what it reports. A request is recorded in `seen` and then handed to
 * the current `answer`, which tests replace to play the server's part. `connect` builds a fresh
 * client on shared mocks of the account, renewal, status and broadcast. These mocks and the lists
 * are shared by the whole module and emptied between tests, so the tests must not run side by
 * side.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { SessionFields } from "@/common/contract/account";
import type { AdminServerConfig } from "@/common/contract/mainService";
import { setLogSink } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import { Nimbra_FromType, outOfSession } from "@/common/wire/session";
import type { InvokeShell } from "@/node/lib/invoke";
import { SignedOutError } from "@/node/service/login/SignedOutError";
import { bindRequests } from "@/node/service/rest/bindRequests";
import { renewalFailed, RestManager } from "@/node/service/rest/RestManager";
import { issueServerCertificate, type ServerCertificate } from "../../../../standins/certificates";

/**
 * The secret values begin with `the-`, so that the last test can search for a leak of them with
 * one pattern.
 */
const session: SessionFields = {
  vlUin: "1",
  nimbraUin: "1",
  vlSid: "the-sid",
  vlSkey: "the-skey",
  vlDataTicket: "the-ticket",
  vlHxticket: "the-hxticket",
  vlUinPwd: "the-pwd",
  corpId: "7",
  vid: "1",
};

type Seen = { readonly address: string; readonly body: string; readonly cookie: string };
/**
 * The result is ignored, and an answer may leave the response open, as the one that cancels a
 * request does.
 */
type Answer = (response: ServerResponse, seen: Seen) => unknown;

const folder = mkdtempSync(join(tmpdir(), "nb-rest-"));
const seen: Seen[] = [];
/**
 * Takes both the counted events and the call of `onCertificateError`, so one list shows their
 * order.
 */
const counted: string[] = [];
const logged: string[] = [];
let answer: Answer;
let servers: [plain: Server, secure: Server];
let certificate: ServerCertificate;

const reply = (ret: number, body: unknown = {}) => JSON.stringify({ head: { ret, msg: ret ? "refused" : "" }, body });

async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const arrived = { address: request.url ?? "", body: await text(request), cookie: request.headers.cookie ?? "" };
  // Recorded before `answer` runs: an answer that looks at `seen.length` counts the request it is
  // answering.
  seen.push(arrived);
  answer(response, arrived);
}

beforeAll(async () => {
  certificate = await issueServerCertificate();
  writeFileSync(join(folder, "authority.pem"), certificate.authority);
  // A second, unrelated authority, for the case where the company's file does not vouch for the
  // server.
  writeFileSync(join(folder, "other.pem"), (await issueServerCertificate()).authority);
  const listener = (request: IncomingMessage, response: ServerResponse): void => void handle(request, response);
  servers = [createServer(listener), createSecureServer({ cert: certificate.certificate, key: certificate.key }, listener)];
  // With port 0 the system picks a free one, which `connect` reads back from the server's address.
  await Promise.all(servers.map((server) => new Promise<void>((done) => server.listen(0, "127.0.0.1", done))));
  setLogSink(({ msg }) => logged.push(msg.join(" ")), process.pid);
  lumiq.setReport((name) => counted.push(name));
});
afterAll(async () => {
  // `close` calls back only when no connection is left, so one kept alive could hold up the end of
  // the run.
  for (const server of servers) server.closeAllConnections();
  await Promise.all(servers.map((server) => new Promise((done) => server.close(done))));
});

const account = { session, update: vi.fn(async () => {}) };
const renewSession = vi.fn(async () => true);
const statusManager = { onLine: undefined as boolean | undefined, updateOnlineStatus: vi.fn(), updateOnlineStatusDelay: vi.fn() };
const broadcast = vi.fn();
/** Sees what the client asks of the shell. */
const onAsk = vi.fn((_method: string): unknown => undefined);

function connect({ cacert_path = "", isSecure = false, systemRoots = [] as readonly string[] } = {}): RestManager {
  const config: AdminServerConfig = {
    nimbra_enable_ssl: isSecure,
    nimbra_admin_address: "127.0.0.1",
    nimbra_admin_port: (servers[isSecure ? 1 : 0].address() as AddressInfo).port,
    cacert_path: cacert_path && join(folder, cacert_path),
  };
  // Asks are reported before they are answered, which lets a test end a sign-in at that very
  // point. Everything but the server's address gets an empty object.
  const invokeShell = (async (method: string) => {
    onAsk(method.replace("mainService.", ""));
    return method.endsWith("AdminServerConfig") ? config : {};
  }) as unknown as InvokeShell;
  const proxy = new Proxy(
    async () => ({}),
    async () => systemRoots,
  );
  const parts = { account, invokeShell, renewSession, statusManager, sseManager: { broadcast }, road: new HttpRoad(proxy) };
  return new RestManager({ ...parts, getUserAgent: async () => "agent", onCertificateError: () => counted.push("moniter") });
}

beforeEach(() => {
  // Emptied in place, since the log sink and the event report go on pushing into these same
  // arrays.
  for (const list of [seen, counted, logged]) list.length = 0;
  answer = (response) => response.end(reply(0));
  account.session = session;
  statusManager.onLine = undefined;
});
// The reset has to bring back the functions given to `vi.fn`. If `renewSession` yielded undefined,
// the client would give up after one renewal and not three.
afterEach(() => vi.resetAllMocks());

/**
 * The group is replaced before the leading slash is looked at: `/info/x` turns into `disk/x` and
 * so gets `/cgi-bin/` in front, unlike other paths that begin with a slash.
 */
const paths = [
  ["diskmng/getsetting", "/cgi-bin/disk/getsetting"],
  ["/info/x", "/cgi-bin/disk/x"],
  ["doc/mgr", "/cgi-bin/doc/mgr"],
  ["feedback/upload?func=5", "/cgi-bin/disk/upload"],
] as const;
test.each(paths)("%s is served at %s", async (path, address) => {
  await connect().post(path, {});
  const { pathname, searchParams } = new URL(seen[0]?.address ?? "", "http://drive");
  expect(pathname).toBe(address);
  // A path with a query of its own is continued with `&`. A second `?` would make `func` read as 5
  // followed by the next parameter.
  expect([searchParams.get("func"), searchParams.get("sid")]).toEqual([path.includes("?") ? "5" : null, "the-sid"]);
});

const codeSignIn = { from: Nimbra_FromType.kHalyxPc };
const tokenSignIn = { from: Nimbra_FromType.kPwd };
/**
 * Built from the account's session after the renewal. The mocked renewal changes nothing there, so
 * these are the values it began with.
 */
const renewed = { sid: "the-sid", skey: "the-skey", hxticket: "the-hxticket", ticket_key: "the-ticket" };
const runOut: Array<{
  name: string;
  path?: string;
  form?: object;
  /**
   * Counts the first request too: three renewals make four requests, and the fourth refusal ends
   * the loop without another renewal.
   */
  sent: number;
  renewals: number;
  /**
   * Where it is left out, the request has to fail with the server's own `ret`.
   */
  want?: unknown;
}> = [
  { name: "gives up after three renewals", sent: 4, renewals: 3, want: renewalFailed },
  { name: "never renews the sign-in of a renewal", path: "disklogin/login", form: codeSignIn, sent: 1, renewals: 0 },
  {
    name: "answers a sign-in with the old token from the new session",
    path: "disklogin/login",
    form: tokenSignIn,
    sent: 1,
    renewals: 1,
    want: { body: renewed },
  },
];
test.each(runOut)("a session that has run out: $name", async ({ path = "disk/home", form = {}, sent, renewals, want }) => {
  answer = (response) => response.end(reply(outOfSession));
  const result = connect().post(path, form as Record<string, unknown>);
  if (want) await expect(result).resolves.toEqual(want);
  else await expect(result).rejects.toMatchObject({ ret: outOfSession });
  expect(seen).toHaveLength(sent);
  expect(renewSession).toHaveBeenCalledTimes(renewals);
});

test("a session that another request has renewed by now is taken up as it is", async () => {
  answer = (response) => {
    response.end(reply(seen.length === 1 ? outOfSession : 0));
    // The client noted `the-skey` before sending. When it reads the reply the account already
    // holds `renewed`, so it skips `renewSession` and just sends again. This handler finishes
    // before the client, in the same process, can read anything.
    account.session = { ...session, vlSkey: "renewed" };
  };
  await connect().post("disk/home", {});
  expect(seen.map(({ cookie }) => /nimbra_skey=([^;]*)/.exec(cookie)?.[1])).toEqual(["the-skey", "renewed"]);
  expect(renewSession).not.toHaveBeenCalled();
});

const ends = [
  { name: "before it is sent", at: "getAllCookie", sent: 0 },
  { name: "before the answer", at: "answer", sent: 1 },
  { name: "while the session is renewed", at: "renewal", sent: 1 },
];
test.each(ends)("a request ends with its sign-in $name, and none follows", async ({ at, sent }) => {
  const over = new AbortController();
  // Aborts at the one point that the case names; the other points pass unnoticed.
  const reach = (point: string): void => (point === at ? over.abort(new SignedOutError()) : undefined);
  onAsk.mockImplementation(reach);
  renewSession.mockImplementationOnce(async () => {
    reach("renewal");
    return true;
  });
  answer = (response) => {
    reach("answer");
    // Only a session that has run out leads to `renewSession`, so that case needs this refusal to
    // get there.
    response.end(reply(at === "renewal" ? outOfSession : 0));
  };
  const requests = bindRequests(connect(), over.signal);
  // The client yields undefined once its signal is aborted, and `bindRequests` turns that into the
  // signal's reason. The second path is stopped before it reaches the client, so `sent` counts the
  // first alone.
  for (const path of ["disk/newfilemgr", "disk/home"]) await expect(requests.post(path, {})).rejects.toThrow(SignedOutError);
  expect(seen).toHaveLength(sent);
});

test("a refusal counts also where a reply may have no head", async () => {
  answer = (response) => response.end(reply(-9048));
  // A missing head is accepted at this address, but one that is there is still judged, and -9048
  // is neither success nor a session to renew.
  await expect(connect().post("disk/getconfig", {})).rejects.toMatchObject({ ret: -9048 });
  answer = (response) => response.end('{"body":{"canCreateSpace":true}}');
  expect(await connect().post("disk/getconfig", {})).toEqual({ body: { canCreateSpace: true } });
});

test("the host app is asked for the server once a member, with each sign-in and after a failure", async () => {
  const rest = connect();
  const timesAsked = async (path: string): Promise<number> => {
    onAsk.mockClear();
    // Two requests go out side by side, and `allSettled` lets the count go on when they fail.
    await Promise.allSettled([rest.post(path, {}), rest.post(path, {})]);
    return onAsk.mock.calls.filter(([method]) => method.endsWith("AdminServerConfig")).length;
  };
  expect([await timesAsked("disk/home"), await timesAsked("disk/home")]).toEqual([1, 0]);
  // A sign-in looks for the server under no member, so two of them ask twice. The ordinary pair
  // after them shares one new question.
  expect([await timesAsked("disklogin/login"), await timesAsked("disk/home")]).toEqual([2, 1]);
  account.session = { ...session, vlUin: "2" };
  expect(await timesAsked("disk/home")).toBe(1);
  answer = (response) => response.destroy();
  // The first pair still uses the known address and fails. That failure makes the client forget
  // it, so the second pair asks again.
  expect([await timesAsked("disk/home"), await timesAsked("disk/home")]).toEqual([0, 1]);
});

test("bytes arrive as they are, and a refusal in their place is one", async () => {
  // Only a first byte of `{` marks a reply as JSON, so the 0x7b further on must not matter.
  // Decoding 0xff as text would spoil it.
  const bytes = Buffer.from([0x0a, 0x00, 0xff, 0x7b, 0xc3]);
  const ask = () => connect().post("diskaddr/party", {}, undefined, { slient: true, responseType: "arraybuffer" });
  answer = (response) => response.end(bytes);
  expect(await ask()).toEqual({ status: 200, data: bytes });
  // The first ask left one entry in `seen`. The second ask is therefore refused at length 2,
  // renewed, and given its bytes at length 3.
  answer = (response) => response.end(seen.length === 2 ? reply(outOfSession) : bytes);
  expect(await ask()).toEqual({ status: 200, data: bytes });
  answer = (response) => response.end(reply(-9006));
  await expect(ask()).rejects.toMatchObject({ ret: -9006 });
});

test("a reply without a head is an answer only where none is due", async () => {
  // This is 2^53 + 1, which a number can't hold: it would round to 9007199254740992. The default
  // transform keeps it as text.
  answer = (response) => response.end('{"id":9007199254740993}');
  expect(await connect().get("/tollan/config/json", { a: 1 })).toEqual({ id: "9007199254740993" });
  expect(seen[0]?.address).toMatch(/\?a=1&r=\d+&sid=the-sid&appVersion=/);
  // A GET carries the plain session cookies, without the extra ones written for a form.
  expect(seen[0]?.cookie).not.toContain("scrivo_skey");
  await expect(connect().get("/other")).rejects.toThrow("response has not head param");
});

const outages: Array<{ name: string; answer: Answer; isReached: boolean }> = [
  { name: "a gateway that finds no server", answer: (response) => response.writeHead(503).end(), isReached: false },
  { name: "a failing server", answer: (response) => response.writeHead(500).end(), isReached: true },
  {
    name: "a redirection, which the session must not follow,",
    // The client treats any status from 300 up as a failure. Had it gone on to the new address,
    // `seen` would hold two requests.
    answer: (response) => response.writeHead(302, { location: "/elsewhere" }).end(),
    isReached: true,
  },
  { name: "a cut connection", answer: (response) => response.destroy(), isReached: false },
];
test.each(outages)("$name says whether there is a network", async ({ answer: fail, isReached }) => {
  answer = fail;
  // The broadcast is made only when the status is exactly false; undefined, as set before each
  // test, is not enough.
  statusManager.onLine = false;
  await expect(connect().post("disk/home", {})).rejects.toThrow();
  expect(statusManager.updateOnlineStatusDelay).toHaveBeenCalledExactlyOnceWith(isReached);
  expect(broadcast).toHaveBeenCalledExactlyOnceWith({ type: "request_with_no_network" });
  // A single entry also shows that nothing was sent again, since `post` does that for certificate
  // errors alone.
  expect(counted).toEqual(["network_request_error"]);
  expect(seen).toHaveLength(1);
});

test("a cancelled request yields nothing and says nothing about the network", async () => {
  const cancel = new AbortController();
  // The response is never ended, so only the abort can settle the request.
  answer = () => cancel.abort("user cancel");
  expect(await connect().post("disk/importdoc", {}, undefined, { signal: cancel.signal })).toBeUndefined();
  expect(statusManager.updateOnlineStatusDelay).not.toHaveBeenCalled();
});

test("only the company's own authority vouches for its server", async () => {
  await connect({ isSecure: true, cacert_path: "authority.pem" }).post("disk/home", {});
  expect(seen).toHaveLength(1);
  // These roots would vouch for the server, yet they must not count while the company names an
  // authority of its own.
  const systemRoots = [certificate.authority];
  await expect(connect({ isSecure: true, cacert_path: "other.pem", systemRoots }).post("disk/home", {})).rejects.toThrow(
    /certificate/,
  );
  await expect(connect({ isSecure: true }).post("disk/home", {})).rejects.toThrow(/certificate/);
  // The handshake fails before a request is handed over, so the two refused clients leave no trace
  // here.
  expect(seen).toHaveLength(1);
});

test("after a certificate error the system's roots count too, from then on", async () => {
  const rest = connect({ isSecure: true, systemRoots: [certificate.authority] });
  await rest.post("disk/home", {});
  await rest.post("disk/home", {});
  // Two posts but one round of entries: the first fails, fetches the roots and is sent again, and
  // the second succeeds at once.
  expect(counted).toEqual([
    "network_request_error",
    "moniter",
    "network_request_cer_error_happen",
    "get-ca",
    "network_request_cer_error_fixed",
  ]);
});

test("cookies of a reply renew the session, but not those of a sign-in that may be another member's", async () => {
  answer = (response) => response.setHeader("set-cookie", "nimbra_sid=next; Path=/").end(reply(0));
  // The reply sets the same cookie both times; only the path decides whether it is taken.
  await connect().post("disklogin/login", {});
  expect(account.update).not.toHaveBeenCalled();
  await connect().post("disk/home", {});
  expect(account.update).toHaveBeenCalledExactlyOnceWith({ vlSid: "next" });
});

test("no secret reaches the log or an error", async () => {
  // The closing brace is missing, so parsing fails, and a parser's message may quote the text.
  // Only the error's name may be passed on.
  answer = (response) => response.end('{"skey":"the-skey"');
  const error: unknown = await connect()
    .post("disklogin/login", { pwd: "the-pwd" })
    .catch((failure: unknown) => failure);
  answer = (response) => response.writeHead(500).end("the-skey");
  const other: unknown = await connect()
    .get("/getconfig")
    .catch((failure: unknown) => failure);
  // Without a logged line and a secret that was really sent, the search below would pass while
  // proving nothing.
  expect(logged.length).toBeGreaterThan(0);
  expect(seen[0]?.cookie).toContain("the-skey");
  expect(JSON.stringify([error, other]) + String(error) + String(other) + logged.join()).not.toMatch(/the-/);
});
