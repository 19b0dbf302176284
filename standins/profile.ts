import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join, resolve } from "node:path";
import type { ReportServices } from "@/common/reportServices";
import type { SignInService } from "@/common/signInService";
import type { UpdateService } from "@/common/updateService";
import type { LinkKeys } from "@/common/wire/halyxLink";

/** What `standins.json` in a profile tells: where its stand-ins are while they run. */
export type StandinsFile = {
  readonly pid: number;
  /** They end with that process. */
  readonly parentPid?: number;
  readonly halyxSocket: string;
  readonly keys: LinkKeys;
  /** For `openControl`. */
  readonly control: { readonly address: string; readonly secret: string };
  /** For a program that does without Halyx. */
  readonly signIn: SignInService;
  /** In place of the maker's services. */
  readonly reports: ReportServices;
  readonly updates: UpdateService;
  /** In place of the machine's own on the local network: clients on one machine tell each other apart by it. */
  readonly peerAddress: string;
};

const fileOf = (profile: string): string => join(profile, "standins.json");
const nameOf = (profile: string): string =>
  `nimbra-standins-${createHash("sha256").update(resolve(profile)).digest("hex").slice(0, 16)}`;

export async function readStandinsFile(profile: string): Promise<StandinsFile | undefined> {
  try {
    return JSON.parse(await readFile(fileOf(profile), "utf8")) as StandinsFile;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

const hasEnded = (pid: number): boolean => {
  try {
    return /\) [ZX]/.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch {
    return true;
  }
};

/** Without those whose parent is gone: they still answer for a moment. */
export async function findStandins(profile: string): Promise<StandinsFile | undefined> {
  const file = await readStandinsFile(profile);
  return file?.parentPid && hasEnded(file.parentPid) ? undefined : file;
}

/** Appears whole or not at all: whoever waits for it never reads half a file. */
export async function writeStandinsFile(profile: string, content: StandinsFile): Promise<void> {
  const part = `${fileOf(profile)}.${process.pid}`;
  await writeFile(part, JSON.stringify(content, null, 2), { mode: 0o600 });
  await rename(part, fileOf(profile));
}

export const removeStandinsFile = (profile: string): Promise<void> => rm(fileOf(profile), { force: true });

/**
 * The folder of a profile's Halyx socket, new and empty: what killed stand-ins left is removed. It lies in "/tmp", whatever
 * TMPDIR says: a socket path of more than 107 bytes is cut silently.
 */
export async function makeSocketFolder(profile: string): Promise<string> {
  const folder = join("/tmp", nameOf(profile));
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { mode: 0o700 });
  return folder;
}

/**
 * Makes this process the only one that serves a profile; answers how to give it up, or nothing when another process does
 * already. A socket without a file, so the system itself takes the claim back from a process that was killed.
 */
export async function claimProfile(profile: string): Promise<(() => Promise<void>) | undefined> {
  const claim = createServer((stranger) => stranger.destroy());
  const isOurs = await new Promise<boolean>((done, fail) => {
    claim.once("error", (error: NodeJS.ErrnoException) => (error.code === "EADDRINUSE" ? done(false) : fail(error)));
    claim.listen(`\0${nameOf(profile)}`, () => done(true));
  });
  return isOurs ? () => new Promise((done) => claim.close(() => done())) : undefined;
}
