import type { AdminServerAddress } from "@/common/contract/restManager";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import { type HttpRoad, isCertificateError, type WholeAnswer } from "@/common/node/HttpRoad";
import { Logger } from "@/common/logsink";
import { documentsPath } from "@/common/wire/documents";

export type DocumentReply = { readonly head?: { readonly ret: number }; readonly body?: unknown };

const longestMs = 40_000;

/** Asks the documents service itself, as its pages do. Whoever calls brings the cookies, and reads `ret`. */
export class LettrioRestManager {
  private readonly log = new Logger("main/controller/LettrioRestManager");

  constructor(
    private readonly road: Pick<HttpRoad, "read">,
    private readonly getServer: () => Promise<AdminServerAddress>,
    private readonly signal: AbortSignal,
  ) {}

  /** `path` begins with a slash. */
  async get(path: string, cookies: string): Promise<DocumentReply> {
    const { url, cacertPath: authorityFile } = await this.getServer();
    const request = { authorityFile, headers: { Cookie: cookies }, timeoutMs: longestMs, signal: this.signal };
    const read = (): Promise<WholeAnswer> => this.road.read(`${url}${documentsPath}${path}`, request);
    const { body } = await read().catch((error: unknown) => {
      if (!isCertificateError(error)) throw error;
      this.log.warn("certificate enableSelfCa errorMessage=", (error as Error).message);
      return read(); // the road trusts more roots by now
    });
    return parseWithTextIds(body.toString()) as DocumentReply;
  }
}
