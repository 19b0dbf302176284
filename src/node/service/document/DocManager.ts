import type { ServiceOf } from "@/common/contract/calls";
import type { DocSession } from "@/common/contract/documentServices";
import type { SignIn } from "@/node/service/login/SignIn";

type Built = "login" | "hxLogin" | "localLogin";

/** What the program asks of the documents service. */
export class DocManager implements Pick<ServiceOf<"DocManager">, Built> {
  constructor(
    private readonly signIn: Pick<SignIn, "rest" | "identity">,
    /** Of the drive's session as it is now. */
    private readonly getSkey: () => string,
  ) {}

  login(): Promise<DocSession> {
    return this.signInTo("scrivo");
  }

  hxLogin(): Promise<DocSession> {
    return this.signInTo("hx");
  }

  async localLogin(): Promise<{ readonly nimbra_skey: string }> {
    return { nimbra_skey: this.getSkey() };
  }

  private async signInTo(kind: "scrivo" | "hx"): Promise<DocSession> {
    const { rest, identity } = this.signIn;
    const reply = await rest.post("doc/login", { ...identity, kind });
    if (!reply?.body) throw new Error("the documents service has not answered");
    return reply.body as DocSession;
  }
}
