/*
 * Plays the receiving end for usage events, exception reports and crash dumps on a loopback port.
 * `listen` takes the built-in service settings and puts its own host into them, so that a program
 * given the result reports here. A request is read whole and passed by its path to a reader, which
 * returns a name with what was sent or throws. `handle` turns the first into status 200 and the
 * second into status 400, with a journal entry either way. The unaltered built-in settings remain
 * the measure for keys, projects and the crash path.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { gunzipSync } from "node:zlib";
import { readReportServices, type ReportServices } from "@/common/reportServices";
import type { Journal } from "../journal";
import { listenOnLoopback } from "../listenOnLoopback";

type Received = { readonly name: "usage" | "fault" | "crash"; readonly sent: unknown };

/**
 * For requests that can be parsed but break a rule. `handle` treats other errors alike, so broken
 * JSON also ends as status 400.
 */
class Unsound extends Error {}

/** The maker's services for usage events, exception reports and crash dumps. They check what they get and keep it in the journal. */
export class ReportServer {
  private readonly server: Server;
  private readonly built = readReportServices();

  constructor(private readonly journal: Journal) {
    this.server = createServer((request, response) => void this.handle(request, response));
  }

  /** Answers the settings that lead a program here. It then reports every failure, not only a share of them. */
  async listen(fromPort: number): Promise<ReportServices> {
    const host = `127.0.0.1:${await listenOnLoopback(this.server, fromPort)}`;
    // Changes only scheme and host: `k@x/7` behind https becomes `k@h/7` behind http, so key and
    // project still fit the check in `readFault`. Without a key, `$1` is empty.
    const here = (address: string): string => address.replace(/^https:\/\/([^/@]+@)?[^/]+/, `http://$1${host}`);
    const { faults, crashes, usageKey } = this.built;
    return {
      faults: { main: here(faults.main), node: here(faults.node), render: here(faults.render), debug: here(faults.debug) },
      faultShare: 1,
      pageFaultShare: 1,
      crashes: here(crashes),
      usageKey,
      usageHosts: { release: host, debug: host },
    };
  }

  async close(): Promise<void> {
    // The callback comes only when the last connection has ended, so the open ones are cut before
    // the wait; a client that keeps its connection would otherwise hold this up.
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await closed;
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { cookie } = request.headers; // there should be none
    const seen = { peer: "reports", vid: "", cookies: { ...(cookie && { cookie }) } } as const;
    response.setHeader("access-control-allow-origin", "*");
    try {
      const body = await buffer(request);
      const received = await this.read(request, body);
      // Entered before the answer goes out, so whoever has the answer already finds the entry.
      this.journal.add({ ...seen, ...received, answer: "status 200", refusal: "" });
      response.end("{}");
    } catch (error) {
      const refusal = error instanceof Error ? error.message : String(error);
      this.journal.add({ ...seen, name: request.url ?? "", sent: "", answer: "status 400", refusal });
      response.writeHead(400).end(refusal);
    }
  }

  private async read(request: IncomingMessage, body: Buffer): Promise<Received> {
    const { pathname, searchParams } = new URL(request.url ?? "/", "http://reports");
    if (request.method !== "POST") throw new Unsound("only POST is answered here");
    if (pathname === "/analytics/upload") return readUsage(searchParams, body, this.built.usageKey);
    if (pathname.startsWith("/api/"))
      return this.readFault(pathname, searchParams, request.headers["content-encoding"] === "gzip" ? gunzipSync(body) : body);
    if (pathname === new URL(this.built.crashes).pathname) return readCrash(request.headers["content-type"] ?? "", body);
    throw new Unsound("no such address");
  }

  /** Lines of JSON: a head, then a head for each item and the item. */
  private readFault(pathname: string, query: URLSearchParams, body: Buffer): Received {
    // `/api/7/envelope/` gives "7"; one and the same address must then have the path `/7` and the
    // query's key as its user name.
    const [, project] = /^\/api\/(\d+)\/envelope\/$/.exec(pathname) ?? [];
    const isKnown = Object.values(this.built.faults).some((address) => {
      const { username, pathname: path } = new URL(address);
      return path === `/${project}` && username === query.get("sentry_key");
    });
    if (!isKnown) throw new Unsound("no such project, or another one's key");
    // The envelope's own head is skipped and just the first item is read. A missing piece becomes
    // "", which `JSON.parse` rejects.
    const [, head, item] = body.toString().split("\n");
    if ((JSON.parse(head ?? "") as { type: string }).type !== "event") throw new Unsound("only failures are reported here");
    return { name: "fault", sent: { project, event: JSON.parse(item ?? "") as unknown } };
  }
}

function readUsage(query: URLSearchParams, body: Buffer, key: string): Received {
  const sent = JSON.parse(body.toString()) as {
    appKey: string;
    msgs: ReadonlyArray<{ type: number; data: { events: unknown } }>;
  };
  const [message] = sent.msgs;
  if (query.get("tp") !== "rp" || sent.appKey !== key) throw new Unsound("not from this program");
  if (sent.msgs.length !== 1 || message?.type !== 2 || !Array.isArray(message.data.events))
    throw new Unsound("no list of events");
  return { name: "usage", sent };
}

async function readCrash(contentType: string, body: Buffer): Promise<Received> {
  // `Response` does the multipart parsing; it needs the original content type, because that
  // carries the boundary between the fields.
  const form = await new Response(new Uint8Array(body), { headers: { "content-type": contentType } }).formData();
  const dump = form.get("upload_file_minidump");
  if (!(dump instanceof Blob) || (await dump.slice(0, 4).text()) !== "MDMP") throw new Unsound("no memory image");
  // Keeps the dump's bytes out of the journal, which gets the text fields and the size.
  const fields = [...form].filter(([, value]) => typeof value === "string");
  return { name: "crash", sent: { ...Object.fromEntries(fields), sizeBytes: dump.size } };
}
