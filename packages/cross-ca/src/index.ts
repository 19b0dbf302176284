/*
 * Gives the certificates of a macOS or Windows store in the form the caller picks. ca chooses a
 * reader by platform, gets PEM texts from it and puts each through one entry of formats, leaving
 * out those whose conversion throws.
 */
import { X509Certificate } from "node:crypto";
import { certificateNodes, type CertificateNodes } from "./derNodes";
import { readMacStore, readWindowsStore, runProgram, type StoreName } from "./systemStore";

export { macCertName, winCertName } from "./systemStore";

const packageName = "@quorvane/cross-ca@1.3.2";

/** The forms in which certificates are given. */
export const der2 = { der: 0, pem: 1, txt: 2, asn1: 3 } as const;

const formats = {
  [der2.der]: (pem: string): Uint8Array => new X509Certificate(pem).raw,
  // Passed on unparsed, so a block that is no certificate is kept here, unlike in the other forms.
  [der2.pem]: (pem: string): string => pem,
  [der2.txt]: describe,
  [der2.asn1]: (pem: string): CertificateNodes => certificateNodes(new X509Certificate(pem).raw),
};
type Format = keyof typeof formats;

/** The certificates of one of the system's own stores; nothing on systems without such stores. */
export async function ca<F extends Format = typeof der2.pem>(
  store: StoreName = "ROOT",
  format: F = der2.pem as F,
  { platform, run } = { platform: process.platform as string, run: runProgram },
): Promise<ReadonlyArray<ReturnType<(typeof formats)[F]>> | undefined> {
  const readStore = { win32: readWindowsStore, darwin: readMacStore }[platform];
  if (!readStore) {
    console.log(`current platform[${platform}] is not supported`);
    return undefined;
  }
  const convert = formats[format] as (pem: string) => ReturnType<(typeof formats)[F]>;
  // Only conversions are guarded below. When the store's command itself fails, the whole call
  // rejects.
  return (await readStore(store, run)).flatMap((pem) => {
    try {
      return [convert(pem)];
    } catch {
      return []; // not a certificate that anyone could use
    }
  });
}

function describe(pem: string): string {
  const { subject, validFrom, validTo } = new X509Certificate(pem);
  // Node puts each field on a line, so "C=US" and "O=Example" become "US/Example". The cut is at
  // the first "=", and later ones stay in the value.
  const subjectValues = subject.split("\n").map((line) => line.slice(line.indexOf("=") + 1));
  const now = new Date();
  // Drops the zone's name: "14:05:09 GMT+0200 (CEST)" becomes "14:05:09 GMT+0200".
  const time = now.toTimeString().replace(/ \(.*\)$/, "");
  return [
    `Subject\t${subjectValues.join("/")}`,
    `Valid\t${validFrom} - ${validTo}`,
    `Saved\t${now.toLocaleDateString()} ${time} by ${packageName}`,
    pem,
  ]
    .map((part) => `${part}\n`)
    .join("");
}
