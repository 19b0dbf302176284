import type { Invoke } from "@/common/contract/calls";
import type { DocCookieKind, DocCookies } from "@/common/contract/documentWindows";
import { Logger } from "@/common/logsink";
import type { Cookies } from "@/desktop/types";

/** Signs document windows in to their service, and out again with the member. */
export class DocumentSession {
  private readonly log = new Logger("DocumentSession");
  /** Of the member who is there now, by the server that they are for. */
  private readonly written = new Map<string, Set<string>>();
  private readonly signedIn = new Map<DocCookieKind, Promise<unknown>>();
  private member = {};

  constructor(
    private readonly cookies: Cookies,
    private readonly invoke: Invoke,
  ) {}

  /** Only the first document waits: one whose session has run out meanwhile signs in again by itself. */
  signIn(kind: DocCookieKind): Promise<unknown> {
    const known = this.signedIn.get(kind);
    if (known) return known;
    const signingIn = this.setDocCookies(kind).then((cookies) => {
      if (!cookies) this.signedIn.delete(kind);
    });
    this.signedIn.set(kind, signingIn);
    return signingIn;
  }

  /** Nothing after a failure: the page says what it lacks, and asks again. */
  async setDocCookies(kind: DocCookieKind = "scrivo"): Promise<DocCookies | undefined> {
    const { invoke, member } = this;
    try {
      const [session, own, server] = await Promise.all([
        invoke(kind === "scrivo" ? "DocManager.login" : "DocManager.hxLogin"),
        invoke("DocManager.localLogin"),
        invoke("RestManager.getAdminServerConfigExport"),
      ]);
      if (!session || !own || !server?.url) throw new Error("the documents service is not known");
      const values: DocCookies = {
        docskey: session.old_skey,
        docsid: session.old_sid,
        docsuin: session.scrivo_vid,
        scrivo_skey: own.nimbra_skey,
        scrivo_sid: session.scrivo_sid,
        scrivo_vid: session.scrivo_vid,
        scrivo_corpid: session.scrivo_corpid,
      };
      await this.write(server.url, values, member);
      return values;
    } catch (error) {
      this.log.error("document windows are not signed in", error);
      return undefined;
    }
  }

  /** What is still being written for the member who leaves comes too late. */
  async end(): Promise<void> {
    this.member = {};
    this.signedIn.clear();
    const written = [...this.written];
    this.written.clear();
    for (const [url, names] of written) for (const name of names) await this.cookies.remove(url, name);
  }

  private async write(url: string, values: DocCookies, member: object): Promise<void> {
    if (member !== this.member) throw new Error("the member has left");
    const names = Object.keys(values);
    this.written.set(url, new Set([...(this.written.get(url) ?? []), ...names]));
    await Promise.all(Object.entries(values).map(([name, value]) => this.cookies.set({ url, name, value })));
    if (member === this.member) return;
    for (const name of names) await this.cookies.remove(url, name);
    throw new Error("the member has left");
  }
}
