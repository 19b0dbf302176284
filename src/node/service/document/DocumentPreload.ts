import { setTimeout as wait } from "node:timers/promises";
import type { PreloadedDocument } from "@/common/contract/documentServices";
import { Logger } from "@/common/logsink";
import { documentKindOf } from "@/common/wire/documents";
import { outOfSession } from "@/common/wire/session";
import type { LettrioLevelDB } from "@/node/service/document/LettrioLevelDB";
import type { DocumentReply, LettrioRestManager } from "@/node/service/document/LettrioRestManager";

type Needs = {
  readonly vid: string;
  readonly signal: AbortSignal;
  readonly service: Pick<LettrioRestManager, "get">;
  readonly store: Pick<LettrioLevelDB, "getAll" | "set" | "deleteAndWrite">;
  /** Signs in to the documents service anew. */
  readonly getCookies: () => Promise<string>;
  readonly isWanted: () => Promise<boolean | undefined>;
};

/** The parts of a document's content that its page reads. */
type Content = {
  readonly msg_atext: ReadonlyArray<
    Readonly<Record<"bytes_apool" | "bytes_attribs" | "bytes_name" | "bytes_text", string>> & { readonly bytes_subid?: string }
  >;
  readonly uint32_baseRev: number;
  readonly uint32_sheetPosLen: number;
  readonly bytes_meta: string;
};

const pauseMs = 500;

const below = (lower: string) => ({ type: 1, value: { lower, lowerOpen: false } }) as const;

/** Has the text of documents ready before the member opens them: then they open from this machine. */
export class DocumentPreload {
  private readonly log = new Logger("node/service/DocumentPreload");
  /** Each is fetched once, whatever comes of it. */
  private readonly seen = new Set<string>();
  private readonly queue: PreloadedDocument[] = [];
  private isServing = false;
  private cookies?: Promise<string>;

  constructor(private readonly needs: Needs) {}

  async add(documents: readonly PreloadedDocument[]): Promise<void> {
    if (!(await this.needs.isWanted())) {
      this.log.info("preloadFetchDocsContent direct return because of docOfflineSwitchIsOff");
      return;
    }
    for (const { docId, shareCode } of documents) {
      const kind = documentKindOf(docId);
      if (kind !== "word" && kind !== "excel") continue;
      if (this.seen.has(docId)) {
        this.log.info(`PreloadFetchCache exist docid:${docId}`);
        continue;
      }
      this.seen.add(docId);
      if (kind === "word") this.queue.push({ docId, shareCode });
    }
    if (!this.isServing) void this.serve();
  }

  /** One after the other, with pauses: what the member does now comes first. */
  private async serve(): Promise<void> {
    this.isServing = true;
    const { signal } = this.needs;
    for (let document = this.queue.shift(); document && !signal.aborted; document = this.queue.shift()) {
      await this.preloadFetchAndSaveWordContent(document);
      await wait(pauseMs, undefined, { ref: false });
    }
    this.isServing = false;
  }

  /** What the document's page has stored by itself is newer, and may hold words that the server doesn't have. */
  async preloadFetchAndSaveWordContent({ docId, shareCode }: PreloadedDocument): Promise<void> {
    const { vid, store } = this.needs;
    const query = new URLSearchParams({ type: "0", docid: docId, isPreload: "1", scode: shareCode });
    try {
      const content = (await this.ask(`/scrivo/getcontent?${query}`)) as { readonly sdk_rsp: Content } | undefined;
      if (!content) return;
      const own = await store.getAll({ _conditions: [below(`${docId}_${vid}_`)] }, { keys: true, values: false });
      if (own.length > 0) {
        this.log.info(`docId[${docId}] cancel preloadFetchAndSaveWordContent because of has offlineData:`, own.length);
        return;
      }
      const { subid, value } = readContent(content.sdk_rsp);
      const frames = `${vid}_${docId}_keyframes_`;
      await store.deleteAndWrite([below(frames), below(`${vid}_${docId}_actions_rev`)], [{ key: `${frames}${subid}`, value }]);
    } catch (error) {
      this.log.error(`PreloadFetchCache docid:${docId} error:`, error);
    }
  }

  /** What the document's page wants to know of it beside its text. */
  async preloadFetchAndSaveWordInfo({ docId, shareCode }: PreloadedDocument): Promise<void> {
    try {
      const value = await this.ask(`/scrivo/getinfo?${new URLSearchParams({ docid: docId, scode: shareCode })}`);
      if (value) await this.needs.store.set([{ key: `${this.needs.vid}_${docId}_doc_info`, value }]);
    } catch (error) {
      this.log.error(`PreloadFetchCache info of docid:${docId} error:`, error);
    }
  }

  /** The reply's body; nothing when the service refuses. A session that has run out is renewed once. */
  private async ask(path: string): Promise<unknown> {
    const { service, getCookies } = this.needs;
    const get = async (): Promise<DocumentReply> => {
      this.cookies ??= getCookies();
      this.cookies.catch(() => (this.cookies = undefined));
      return service.get(path, await this.cookies);
    };
    let reply = await get();
    if (reply.head?.ret === outOfSession) {
      this.cookies = undefined;
      reply = await get();
    }
    if (reply.head?.ret === 0) return reply.body;
    this.log.error(`the documents service refuses ${path.split("?", 1)[0]}:`, reply.head?.ret);
    return undefined;
  }
}

/** In the form in which the page looks for it. */
function readContent({ msg_atext, uint32_baseRev, uint32_sheetPosLen, bytes_meta }: Content) {
  const [text] = msg_atext;
  if (!text) throw new Error("the content has no text");
  const { bytes_apool, bytes_attribs, bytes_name, bytes_subid, bytes_text } = text;
  const content = {
    bytes_apool,
    bytes_attribs,
    bytes_name,
    bytes_subid,
    bytes_text,
    uint32_baseRev,
    uint32_sheetPosLen,
    tabheader: readTabHeader(bytes_meta),
  };
  return { subid: bytes_subid ?? "", value: { baseRev: uint32_baseRev, commitId: "", content } };
}

function readTabHeader(meta: string): unknown {
  try {
    return (JSON.parse(meta) as { readonly dataRoot?: { readonly tabheader?: unknown } }).dataRoot?.tabheader;
  } catch {
    return undefined;
  }
}
