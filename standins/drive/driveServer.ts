/*
 * Answers the drive's requests over HTTPS on the loopback address for all companies of a world.
 * Requests for storage are passed on at once; any other is read in full, offered to the faults,
 * answered, recorded in the journal and then sent, in this order. `answer` tries the pages and
 * pictures first and then the endpoints of the company that the session belongs to. What it finds
 * travels as an `Outcome`, which the journal and `send` tell apart by its keys. `listen` has to
 * run before requests come in, since it sets the origin that addresses are resolved against.
 */
import { createServer, type Server } from "node:https";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { boardSocket } from "@/common/wire/boards";
import { noticeSocketPath } from "@/common/wire/notices";
import { outOfSession } from "@/common/wire/session";
import { everyBoardEndpoint } from "../boards/endpoints";
import { leadIntoProgram } from "../boards/links";
import { givePicture } from "../boards/pictures";
import type { ServerCertificate } from "../certificates";
import { Refusal } from "../company/company";
import { documentEndpoints } from "../documents/documentEndpoints";
import { answerDocumentPage } from "../documents/documentPages";
import type { Misdeed } from "../faults";
import { languageOf } from "../languages";
import { listenOnLoopback } from "../listenOnLoopback";
import { readBytes } from "../readBytes";
import { worldOf, type World } from "../world";
import { announcementEndpoints, giveAnnouncedPicture } from "./announcements";
import { withBareIds } from "./bareIds";
import { collectionFormEndpoints } from "./collectionForms";
import { configEndpoints } from "./config";
import { createEndpoints } from "./create";
import { directoryEndpoints } from "./directory";
import type { Endpoints, Reply } from "./endpoint";
import { fileAuthEndpoints } from "./fileAuth";
import { filehubEndpoints } from "./filehub";
import { fileEndpoints } from "./files";
import { notUnderstood, readFields, readPairs } from "./form";
import { homeEndpoints } from "./home";
import { managementEndpoints } from "./management";
import { messageEndpoints } from "./messages";
import { myFilesEndpoints } from "./myFiles";
import { newDeviceEndpoints } from "./newDevices";
import { findPage, type Page } from "./pages";
import { notifyCenterEndpoints } from "./notifyCenter";
import { previewEndpoints, viewFile } from "./previews";
import { readCookies, type Cookies } from "./readCookies";
import { feedbackEndpoints } from "./feedback";
import { reportEndpoints } from "./reports";
import type { Session } from "./sessions";
import { settingEndpoints } from "./settings";
import { shareEndpoints } from "./share";
import { signInEndpoints } from "./signIn";
import { spaceEndpoints } from "./spaces";
import { taskEndpoints, Tasks } from "./tasks";
import { templateEndpoints } from "./templates";
import { transferEndpoints } from "./transfers";

const formType = "application/x-www-form-urlencoded";
/**
 * 41,943,040 bytes, for a form can carry a whole file.
 */
const largestFormBytes = 40 * 1024 ** 2;

type SentForm = string | Readonly<Record<string, string | readonly string[]>>;

/**
 * The variants are told apart by the keys `ret`, `status` and `content`, so a new one must not
 * reuse them. The two strings stand for outcomes in which nothing is written.
 */
type Outcome =
  | { readonly ret: number; readonly refusal: string; readonly reply?: Reply }
  | { readonly status: number; readonly refusal: string }
  | Page
  | "cut"
  | "silence";

/** The company's drive server: `POST /cgi-bin/<group>/<cgi>`, a form in, `{head: {ret, msg}, body}` out. */
export class DriveServer {
  private readonly endpoints: ReadonlyMap<World, Endpoints>;
  private readonly server: Server;
  /** A connection can only be reset below its encryption. */
  private readonly rawSockets = new Map<number, Socket>();

  constructor(
    private readonly world: World,
    { certificate, key }: ServerCertificate,
  ) {
    // Each company gets its own endpoints, looked up later by the identity of its `World` object.
    this.endpoints = new Map(world.worlds.map((one) => [one, endpointsOf(one)]));
    this.server = createServer({ cert: certificate, key }, (request, response) => {
      // Refusals of an endpoint have become replies by now, so what arrives here is an unexpected
      // error: it is logged unless the client has already gone, and the connection is dropped.
      this.handle(request, response).catch((error: unknown) => {
        if (!response.destroyed) console.error("drive server stand-in:", error);
        response.destroy();
      });
    });
    const socketsAt = new Map([
      [noticeSocketPath, world.notices],
      [boardSocket.path, world.boardNotices],
    ]);
    this.server.on("upgrade", (request, socket, head) => {
      // The whole address is compared, including a query, and an upgrade to any other path is
      // closed.
      const sockets = socketsAt.get(request.url ?? "");
      if (sockets) sockets.accept(request, socket, head);
      else socket.destroy();
    });
    // On an HTTPS server this event brings the plain TCP socket, before the TLS handshake. The
    // remote port links it to the encrypted socket of a later request. It is kept in a constant
    // because a closed socket no longer reports it.
    this.server.on("connection", (socket: Socket) => {
      const port = socket.remotePort ?? 0;
      this.rawSockets.set(port, socket);
      socket.once("close", () => this.rawSockets.delete(port));
    });
  }

  /** Answers the port. */
  async listen(fromPort: number): Promise<number> {
    const port = await listenOnLoopback(this.server, fromPort);
    // One server answers for all companies, so they share its origin. The port is known only after
    // listening.
    for (const world of this.world.worlds) world.origin = `https://127.0.0.1:${port}`;
    return port;
  }

  async close(): Promise<void> {
    // Waiting starts here but is awaited last: the callback comes once all connections have ended.
    // `closeAllConnections` leaves upgraded sockets alone, so both kinds of notice sockets are
    // broken separately; awaiting earlier could hang on them.
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    this.world.notices.break("cut");
    this.world.boardNotices.break("cut");
    await closed;
    await this.world.storage.close();
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Comes before the body is read, because the stream can be read just once and the storage
    // needs it. These requests therefore meet no faults and leave no entry in the journal.
    if (/^\/(?:storage|cargon_handler)\//.test(request.url ?? ""))
      return this.world.storage.forward(request, response).catch(() => this.cut(request));
    const cookies = readCookies(request.headers.cookie ?? "");
    const address = new URL(request.url ?? "/", this.world.origin);
    // "/cgi-bin/disk/home" becomes "disk/home", the key of an endpoint; another path keeps its
    // leading slash.
    const name = address.pathname.replace(/^\/cgi-bin\//, "");
    const body = (await readBytes(request, largestFormBytes)).toString();
    // Looked up before a fault can end the session, so the journal still names the member, while
    // `answer` looks again and finds none.
    const session = this.world.sessions.find(cookies);
    const sent = formOrText(body);
    const func = typeof sent === "string" ? undefined : sent["func"];
    const misdeed = this.world.faults.take("drive", name, func === undefined ? {} : { func: Number(func) });
    // A fault that yields nothing, such as a delay, lets the request be answered as usual.
    const outcome = (await this.misbehave(misdeed, session)) ?? (await this.answer(request, address, name, cookies, body));
    // Recorded before anything is sent, so a client that has its reply can already find the entry.
    this.world.journal.add({
      peer: "drive",
      name,
      vid: session ? String(session.member.vid) : "",
      sent: withoutFiles(sent),
      cookies,
      answer: answerText(outcome),
      refusal: typeof outcome === "object" && "refusal" in outcome ? outcome.refusal : "",
    });
    // With "lost" the request has been carried out and recorded, but its reply never arrives.
    // "silence" leaves the connection open without a word.
    if (outcome === "cut" || misdeed?.kind === "lost") this.cut(request);
    else if (outcome !== "silence") send(response, outcome);
  }

  private cut({ socket }: IncomingMessage): void {
    // Does nothing if the raw socket has closed in the meantime.
    this.rawSockets.get(socket.remotePort ?? 0)?.resetAndDestroy();
  }

  /** What a fault makes of the request; nothing when it is answered as usual. */
  private async misbehave(misdeed: Misdeed | undefined, session: Session | undefined): Promise<Outcome | undefined> {
    switch (misdeed?.kind) {
      case "ret":
        return { ret: misdeed.ret, refusal: "failed on demand" };
      case "status":
        return { status: misdeed.status, refusal: "failed on demand" };
      case "cut":
      case "silence":
        return misdeed.kind;
      case "text":
        return { contentType: "application/json; charset=utf-8", content: misdeed.text };
      case "delay":
        await delay(misdeed.delayMs);
        return undefined;
      case "hold":
        await this.world.faults.hold();
        return undefined;
      case "runOut":
        // Returns nothing afterwards, so the request goes on and meets the ended session.
        if (session) this.world.sessions.end(session.member);
        return undefined;
      default:
        return undefined;
    }
  }

  private async answer(request: IncomingMessage, address: URL, name: string, cookies: Cookies, sent: string): Promise<Outcome> {
    const { worlds } = this.world;
    const language = languageOf(request.headers["user-agent"]);
    const asked = { method: request.method ?? "", address, cookies, sent, language };
    const documentPage = await answerDocumentPage(this.world, asked);
    if (documentPage) return documentPage;
    // For other methods this is `false` and falls through, as do the announced pictures below.
    const ofBoards = request.method === "GET" && ((await givePicture(this.world, address, cookies)) ?? leadIntoProgram(address));
    if (ofBoards) return ofBoards;
    const announced = request.method === "GET" && (await giveAnnouncedPicture(this.world, address, cookies));
    if (announced) return announced;
    // These lookups get no cookies, so the company cannot be told from the session: each is tried
    // in turn and the first page found wins.
    for (const world of request.method === "GET" ? worlds : []) {
      const page = (await findPage(world, address, language)) ?? (await viewFile(world, address, language));
      if (page) return page;
    }
    const session = this.world.sessions.find(cookies);
    // Without a session the server's own world answers, which is what signing in needs.
    const world = (session && worldOf(this.world, session.member.vid)) ?? this.world;
    const endpoints = this.endpoints.get(world) ?? {};
    // A plain lookup would also find inherited names such as "constructor".
    const endpoint = Object.hasOwn(endpoints, name) ? endpoints[name] : undefined;
    if (!endpoint) return { status: 404, refusal: "no such address" };
    if (request.method !== "POST") return { status: 405, refusal: "only POST is answered here" };
    try {
      // The order decides which code a request with several faults gets: the session comes first,
      // then the content type, then the fields.
      if (endpoint.needsSession && !session) throw new Refusal(outOfSession, "no valid session");
      if (!request.headers["content-type"]?.startsWith(formType)) throw new Refusal(notUnderstood, `the body is no ${formType}`);
      const fields = readFields(readPairs(sent), endpoint.fields);
      const corpId = fields["corpid"] ?? fields["corp_id"];
      // A member can name just their own company, while an open endpoint accepts any company of
      // this world.
      const reached = endpoint.needsSession ? [world] : worlds;
      if (corpId !== undefined && !reached.some(({ company }) => company.id === corpId))
        throw new Refusal(notUnderstood, "no such company");
      const reply = endpoint.answer(fields, session, language);
      // Awaited inside the `try`, so a refusal that comes from a promise turns into a reply too.
      const body = await reply.body;
      if (Buffer.isBuffer(body)) return { contentType: "application/octet-stream", content: body };
      return { ret: 0, refusal: "", reply: { ...reply, body } };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { ret: error.ret, refusal: error.message };
    }
  }
}

/** What one company's members can ask. */
function endpointsOf(world: World): Endpoints {
  // Shared by the file and the task endpoints, so that a task started by one can be asked about
  // through the other. In the object below, a later group would replace an earlier endpoint of the
  // same name.
  const tasks = new Tasks();
  return {
    ...signInEndpoints(world),
    ...newDeviceEndpoints(world),
    ...homeEndpoints(world),
    ...settingEndpoints(world),
    ...managementEndpoints(world),
    ...directoryEndpoints(world),
    ...configEndpoints(world),
    ...spaceEndpoints(world),
    ...messageEndpoints(world),
    ...notifyCenterEndpoints(world),
    ...fileEndpoints(world, tasks),
    ...taskEndpoints(world, tasks),
    ...createEndpoints(world),
    ...templateEndpoints(world),
    ...documentEndpoints(world),
    ...collectionFormEndpoints(world),
    ...transferEndpoints(world),
    ...fileAuthEndpoints(world),
    ...shareEndpoints(world),
    ...myFilesEndpoints(world),
    ...filehubEndpoints(world),
    ...previewEndpoints(world),
    ...reportEndpoints(),
    ...feedbackEndpoints(world),
    ...everyBoardEndpoint(world),
    ...announcementEndpoints(world),
  };
}

const answerText = (outcome: Outcome): string => {
  if (typeof outcome === "string") return outcome;
  if ("content" in outcome) return "page";
  return "ret" in outcome ? String(outcome.ret) : `status ${outcome.status}`;
};

function send(response: ServerResponse, outcome: Exclude<Outcome, string>): void {
  if ("status" in outcome) {
    response.writeHead(outcome.status, { "content-type": "text/plain" }).end(outcome.refusal);
    return;
  }
  const cookies = "content" in outcome ? outcome.cookies : outcome.reply?.cookies;
  // Appended, so that each cookie gets a header line of its own; this has to happen before
  // `writeHead` sends the headers off.
  for (const [cookie, value] of Object.entries(cookies ?? {}))
    response.appendHeader("set-cookie", `${cookie}=${value}; Path=/; Secure; HttpOnly`);
  if ("content" in outcome) {
    response.writeHead(200, { ...outcome.headers, "content-type": outcome.contentType }).end(outcome.content);
    return;
  }
  const { ret, refusal, reply } = outcome;
  // A refusal also goes out with status 200; the client learns of it from `ret`.
  const text = withBareIds({ head: { ret, msg: refusal }, body: reply?.body ?? {} });
  response.writeHead(200, { "content-type": "application/json; charset=utf-8" }).end(text);
}

/** An import brings a whole file along, an announcement its pictures. */
function withoutFiles(sent: SentForm): SentForm {
  if (typeof sent === "string") return sent;
  // In the journal such a field is replaced by its size: a text of 2048 characters becomes "2048
  // signs".
  const files = ["data", "img"].flatMap((name) => (sent[name] === undefined ? [] : [[name, `${sent[name].length} signs`]]));
  return { ...sent, ...Object.fromEntries(files) };
}

/** For the record: the pairs by name, those that come more than once as lists; a body that is no form as it came. */
function formOrText(body: string): SentForm {
  try {
    const fields = new Map<string, string | string[]>();
    // "a=1&a=2&b=3" gives a list of "1" and "2" for `a` and the plain text "3" for `b`, in the
    // order sent.
    for (const [name, value] of readPairs(body)) {
      const earlier = fields.get(name);
      if (Array.isArray(earlier)) earlier.push(value);
      else fields.set(name, earlier === undefined ? value : [earlier, value]);
    }
    return Object.fromEntries(fields);
  } catch {
    return body;
  }
}
