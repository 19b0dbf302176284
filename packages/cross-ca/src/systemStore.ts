/*
 * Reads a system store as PEM texts by running a tool of the system, security on macOS or
 * PowerShell on Windows. Both readers take the runner as a parameter and hand its output to
 * certificatesIn. A store the platform has no entry for gives an empty list, and no program is
 * started.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";

export const winCertName = ["CA", "ROOT", "MY", "SPC"] as const;
export const macCertName = ["TRUSTED", "ROOT"] as const;
export type StoreName = (typeof winCertName)[number] | (typeof macCertName)[number];

type RunProgram = (file: string, args: readonly string[]) => Promise<string>;

/**
 * execFile rejects when the output outgrows its buffer, so a whole store has to fit.
 */
const maxOutputBytes = 64 * 1024 * 1024;

export const runProgram: RunProgram = async (file, args) =>
  (await promisify(execFile)(file, args, { maxBuffer: maxOutputBytes, windowsHide: true })).stdout;

const keychains: Partial<Record<StoreName, readonly string[]>> = {
  ROOT: ["/System/Library/Keychains/SystemRootCertificates.keychain"],
  TRUSTED: [], // the user's own search list
};

/** The PEM texts of one of macOS' stores. */
export async function readMacStore(store: StoreName, run: RunProgram): Promise<readonly string[]> {
  const keychain = keychains[store];
  // The empty list of TRUSTED still counts as present, so the command runs without naming a
  // keychain; CA, MY and SPC have no entry.
  return keychain ? certificatesIn(await run("/usr/bin/security", ["find-certificate", "-a", "-p", ...keychain])) : [];
}

/** The PEM texts of one of Windows' stores, as the current user sees it. */
export async function readWindowsStore(store: StoreName, run: RunProgram): Promise<readonly string[]> {
  if (!(winCertName as readonly string[]).includes(store)) return []; // it becomes part of a script
  const script = `
    $store = New-Object System.Security.Cryptography.X509Certificates.X509Store('${store}', 'CurrentUser')
    $store.Open('ReadOnly')
    foreach ($certificate in $store.Certificates) {
      '-----BEGIN CERTIFICATE-----'
      [Convert]::ToBase64String($certificate.RawData, 'InsertLineBreaks')
      '-----END CERTIFICATE-----'
    }`;
  const shell = `${process.env["SystemRoot"] ?? "C:\\Windows"}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`;
  return certificatesIn(await run(shell, ["-NoProfile", "-NonInteractive", "-Command", script]));
}

function certificatesIn(text: string): readonly string[] {
  // The lookahead keeps each marker at the head of its block, and the filter drops text before the
  // first. Blocks A, B, A give A, B.
  return [...new Set(text.split(/(?=-----BEGIN CERTIFICATE-----)/).filter((block) => block.startsWith("-----BEGIN")))];
}
