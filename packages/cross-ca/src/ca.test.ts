/*
 * Checks ca with a platform given by hand and a mocked run, so the macOS path is tested on any
 * system without starting a program. Node's bundled root certificates make up the store.
 */
import { X509Certificate } from "node:crypto";
import { rootCertificates } from "node:tls";
import { expect, test, vi } from "vitest";
import { ca, der2 } from "./index";

const [first = "", second = ""] = rootCertificates;
/**
 * Framed like a certificate, so it passes the splitting and fails only when parsed.
 */
const broken = "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n";

test("macOS: each certificate of the store once, without those that can't be converted", async () => {
  const run = vi.fn(async () => [first, second, first].map((pem) => `${pem}\n`).join("") + broken);
  const system = { platform: "darwin", run };
  // Four blocks come in and the repeated one goes. The broken one stays because the PEM form is
  // never parsed; the DER form below drops it.
  expect((await ca("ROOT", der2.pem, system))?.map((pem) => pem.trim())).toEqual([first, second, broken.trim()]);
  expect(run).toHaveBeenCalledWith("/usr/bin/security", [
    "find-certificate",
    "-a",
    "-p",
    "/System/Library/Keychains/SystemRootCertificates.keychain",
  ]);
  expect(await ca("ROOT", der2.der, system)).toEqual([first, second].map((pem) => new X509Certificate(pem).raw));
  expect((await ca("TRUSTED", der2.txt, system))?.[0]).toMatch(
    /^Subject\t.+\nValid\t.+ - .+\nSaved\t.+ by @quorvane\/cross-ca@1\.3\.2\n---/,
  );
  expect(await ca("MY", der2.pem, system)).toEqual([]);

  const nodes = await ca("ROOT", der2.asn1, system);
  // The node's bytes include tag and length, so the serial number is only contained in them.
  const { serialNumber, raw } = new X509Certificate(first);
  expect(
    Buffer.from(nodes?.[0]?.serial?.bytes ?? [])
      .toString("hex")
      .toUpperCase(),
  ).toContain(serialNumber);
  expect(raw.includes(Buffer.from(nodes?.[0]?.subject?.bytes ?? "missing"))).toBe(true);
});

test("other systems have no store to read", async () => {
  const print = vi.spyOn(console, "log").mockReturnValue();
  expect(await ca("ROOT", der2.pem, { platform: "linux", run: vi.fn() })).toBeUndefined();
  expect(print).toHaveBeenCalledWith("current platform[linux] is not supported");
});
