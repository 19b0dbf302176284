/*
 * Makes a throwaway certificate authority and a server certificate signed by it, all as PEM text.
 * One pair of authority keys signs two authority certificates that differ in their time, so that a
 * client can be tried with a valid and with an expired one. Only the server's private key leaves
 * the function.
 */
import "reflect-metadata"; // the certificate library does not load without it
import { webcrypto } from "node:crypto";
import * as x509 from "@peculiar/x509";

const algorithm = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
const dayMs = 86_400_000;

export type ServerCertificate = {
  readonly authority: string;
  /** The same authority's former certificate, whose time is over. */
  readonly expiredAuthority: string;
  readonly certificate: string;
  readonly key: string;
};

/** A certificate for loopback servers with an authority made for it alone: the authority's key is forgotten at once. */
export async function issueServerCertificate(hosts: readonly string[] = ["localhost"]): Promise<ServerCertificate> {
  // The keys are extractable because the server's private key is exported below; the export would
  // fail otherwise.
  const makeKeys = async () =>
    (await webcrypto.subtle.generateKey(algorithm, true, ["sign", "verify"])) as webcrypto.CryptoKeyPair;
  const [authorityKeys, serverKeys] = await Promise.all([makeKeys(), makeKeys()]);
  // Starting a day back keeps the certificate valid for a client whose clock is somewhat behind.
  const validity = { notBefore: new Date(Date.now() - dayMs), notAfter: new Date(Date.now() + 365 * dayMs) };
  // The former authority ran from two days ago until one day ago and ends just where the new one
  // begins. Name and keys are the same, so only its dates tell against it.
  const [authority, expiredAuthority] = await Promise.all([
    issueAuthority(authorityKeys, validity),
    issueAuthority(authorityKeys, { notBefore: new Date(Date.now() - 2 * dayMs), notAfter: validity.notBefore }),
  ]);
  const certificate = await x509.X509CertificateGenerator.create({
    ...validity,
    subject: "CN=Sample company drive server",
    issuer: authority.subject,
    publicKey: serverKeys.publicKey,
    signingKey: authorityKeys.privateKey,
    signingAlgorithm: algorithm,
    extensions: [
      new x509.BasicConstraintsExtension(false, undefined, true),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
      new x509.SubjectAlternativeNameExtension([
        { type: "ip", value: "127.0.0.1" },
        ...hosts.map((value) => ({ type: "dns" as const, value })),
      ]),
      await x509.AuthorityKeyIdentifierExtension.create(authorityKeys.publicKey),
    ],
  });
  const key = await webcrypto.subtle.exportKey("pkcs8", serverKeys.privateKey);
  return {
    authority: authority.toString("pem"),
    expiredAuthority: expiredAuthority.toString("pem"),
    certificate: certificate.toString("pem"),
    key: x509.PemConverter.encode(key, "PRIVATE KEY"),
  };
}

async function issueAuthority(
  keys: webcrypto.CryptoKeyPair,
  validity: { readonly notBefore: Date; readonly notAfter: Date },
): Promise<x509.X509Certificate> {
  // The path length of 0 lets this authority sign server certificates but no further authorities.
  return x509.X509CertificateGenerator.createSelfSigned({
    ...validity,
    name: "CN=Sample company authority",
    signingAlgorithm: algorithm,
    keys,
    extensions: [
      new x509.BasicConstraintsExtension(true, 0, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.keyCertSign, true),
      await x509.SubjectKeyIdentifierExtension.create(keys.publicKey),
    ],
  });
}
