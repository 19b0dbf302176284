import type { DocSession } from "@/common/contract/documentServices";
import { docCookiesOf } from "@/common/docCookies";
import type { SignIn } from "@/node/service/login/SignIn";

/** The member's session with the documents service, which is another one than that with the drive server. */
export class DocumentSession {
  constructor(
    private readonly signIn: Pick<SignIn, "rest" | "identity">,
    /** Of the drive's session as it is now. */
    private readonly getSkey: () => string,
  ) {}

  /** "hx" is for documents of the first generation. */
  async begin(kind: "scrivo" | "hx"): Promise<DocSession> {
    const { rest, identity } = this.signIn;
    const reply = await rest.post("doc/login", { ...identity, kind });
    if (!reply?.body) throw new Error("the documents service has not answered");
    return reply.body as DocSession;
  }

  getOwn(): { readonly nimbra_skey: string } {
    return { nimbra_skey: this.getSkey() };
  }

  /** Begins a new one; its cookies, as a header says them. */
  async getCookies(): Promise<string> {
    const cookies = docCookiesOf(await this.begin("scrivo"), this.getOwn());
    return Object.entries(cookies)
      .map(([name, value]) => `${name}=${value}`)
      .join("; ");
  }
}
