/** One request as a stand-in received it. Ids and numbers are texts, exactly as they came. */
export type SeenRequest = {
  /** Counts up from 1 over all peers. */
  readonly number: number;
  readonly atMs: number;
  readonly peer: "drive" | "storage" | "halyx" | "reports" | "qrCode";
  /** "disk/home", "halyx_getVid"; of reports "usage", "fault" or "crash". */
  readonly name: string;
  /** The signed-in member; empty when the request named none. */
  readonly vid: string;
  readonly sent: unknown;
  readonly cookies: Readonly<Record<string, string>>;
  /** What went back: "0" or another result code, "status 503", "cut", "silence". */
  readonly answer: string;
  /** Why the request was refused; empty when it was sound. */
  readonly refusal: string;
};

export type RequestFilter = { readonly peer?: SeenRequest["peer"]; readonly name?: string; readonly after?: number };

const keptRequests = 20_000;

/** What every stand-in has been asked, the oldest forgotten in a long run. */
export class Journal {
  private readonly requests: SeenRequest[] = [];
  private count = 0;

  /** How many requests there have been, the forgotten ones among them. */
  get length(): number {
    return this.count;
  }

  add(request: Omit<SeenRequest, "number" | "atMs">): void {
    this.requests.push({ number: ++this.count, atMs: Date.now(), ...request });
    if (this.requests.length > keptRequests * 1.1) this.requests.splice(0, this.requests.length - keptRequests);
  }

  find({ peer, name, after = 0 }: RequestFilter): SeenRequest[] {
    return this.requests.filter(
      (seen) => seen.number > after && (peer ?? seen.peer) === seen.peer && (name ?? seen.name) === seen.name,
    );
  }
}
