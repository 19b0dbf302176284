import "reflect-metadata"; // the certificate library does not load without it
import { SubjectKeyIdentifierExtension, X509Certificate } from "@peculiar/x509";

const nearExpiryMs = 7 * 86_400_000;

/**
 * One certificate for each authority's key: the system's, which its updates renew, unless that is about to expire.
 * An expired root beside its renewed one would else fail servers that either of them could vouch for.
 */
export function mergeRoots(publicRoots: readonly string[], systemRoots: readonly string[]): readonly string[] {
  const withoutKeyId: string[] = [];
  const byKeyId = new Map<string, string>();
  for (const pem of publicRoots) {
    const keyId = keyIdOf(new X509Certificate(pem));
    if (keyId) byKeyId.set(keyId, pem);
    else withoutKeyId.push(pem);
  }
  for (const pem of systemRoots) {
    const certificate = read(pem);
    if (!certificate) continue;
    const keyId = keyIdOf(certificate);
    const isNearExpiry = certificate.notAfter.getTime() - Date.now() < nearExpiryMs;
    if (!keyId) withoutKeyId.push(pem);
    else if (!isNearExpiry || !byKeyId.has(keyId)) byKeyId.set(keyId, pem);
  }
  return [...withoutKeyId, ...byKeyId.values()];
}

/** Undefined for one that the library can't read: the others still count. */
function read(pem: string): X509Certificate | undefined {
  try {
    return new X509Certificate(pem);
  } catch {
    return undefined;
  }
}

function keyIdOf(certificate: X509Certificate): string | undefined {
  return certificate.getExtension(SubjectKeyIdentifierExtension)?.keyId;
}
