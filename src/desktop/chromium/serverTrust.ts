import { readFile } from "node:fs/promises";
import { isIP, type Socket } from "node:net";
import { connect, createSecureContext, rootCertificates, type SecureContext, type TLSSocket } from "node:tls";
import { bareHost, opened } from "@/desktop/chromium/route";

type Company = { readonly host: string; readonly port: number; readonly caFile: string };

/** Judges server certificates. One server, and no other, may have its certificate from the company's own authority. */
export class ServerTrust {
  private company: Company | undefined;
  private publicContext: SecureContext | undefined;
  /** Building a context with all known authorities takes some 40 ms. */
  private companyContext: { readonly authority: string; readonly context: SecureContext } | undefined;

  setCompany(server: { readonly base: string; readonly caFile: string } | null): void {
    const base = server?.caFile ? new URL(server.base) : undefined;
    this.company =
      server && base?.protocol === "https:"
        ? { host: bareHost(base.hostname), port: Number(base.port || 443), caFile: server.caFile }
        : undefined;
  }

  isCompany(host: string, port: number): boolean {
    return this.company?.host === host.toLowerCase() && this.company.port === port;
  }

  /** TLS over a connection that reaches the server. Fails when the certificate does not hold for that host. */
  async secure(socket: Socket, host: string, port: number): Promise<TLSSocket> {
    const secureContext = this.isCompany(host, port) ? await this.contextOfCompany() : this.contextOfAll();
    const secured = connect({ socket, host, secureContext, ...(isIP(host) ? {} : { servername: host }) });
    return opened(secured, "secureConnect");
  }

  private contextOfAll(): SecureContext {
    return (this.publicContext ??= createSecureContext());
  }

  /** The file is read anew each time: the host app may replace it while we run. */
  private async contextOfCompany(): Promise<SecureContext> {
    const authority = await readFile(this.company?.caFile ?? "", "utf8");
    if (this.companyContext?.authority !== authority)
      this.companyContext = { authority, context: createSecureContext({ ca: [...rootCertificates, authority] }) };
    return this.companyContext.context;
  }
}
