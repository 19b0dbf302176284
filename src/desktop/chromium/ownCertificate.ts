import { createHash, generateKeyPairSync, webcrypto } from "node:crypto";

const algorithm = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };

/**
 * What the relay shows to Chromium in the place of a server whose certificate it has judged itself. The key lives in
 * memory only and is new at each start; Chromium is told its hash.
 */
export class OwnCertificate {
  private readonly keys = generateKeyPairSync("ec", { namedCurve: "P-256" });
  private made: Promise<{ readonly key: string; readonly cert: string }> | undefined;

  readonly keyHash = createHash("sha256")
    .update(this.keys.publicKey.export({ type: "spki", format: "der" }))
    .digest("base64");

  pem(): Promise<{ readonly key: string; readonly cert: string }> {
    return (this.made ??= this.make());
  }

  /** Loaded late: most starts never need the library, and it is a large one. */
  private async make(): Promise<{ readonly key: string; readonly cert: string }> {
    await import("reflect-metadata");
    const { X509CertificateGenerator } = await import("@peculiar/x509");
    const { privateKey, publicKey } = this.keys;
    const pkcs8 = privateKey.export({ type: "pkcs8", format: "der" });
    const spki = publicKey.export({ type: "spki", format: "der" });
    const certificate = await X509CertificateGenerator.createSelfSigned({
      name: "CN=relay",
      signingAlgorithm: algorithm,
      notBefore: new Date(Date.now() - 86_400_000),
      notAfter: new Date(Date.now() + 300 * 86_400_000),
      keys: {
        privateKey: await webcrypto.subtle.importKey("pkcs8", pkcs8, algorithm, false, ["sign"]),
        publicKey: await webcrypto.subtle.importKey("spki", spki, algorithm, true, ["verify"]),
      },
    });
    return { key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(), cert: certificate.toString("pem") };
  }
}
