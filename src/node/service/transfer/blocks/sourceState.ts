import { createHash } from "node:crypto";
import { lstat, stat } from "node:fs/promises";
import { readTravelled } from "@/node/service/copies/readTravelled";
import { stateOf } from "@/node/service/disk/Stats";
import type { Seal } from "@/node/service/transfer/blocks/worker_task";
import type { SourceState } from "@/node/service/transfer/engines";

/** Of a file that is to be sent, or of the one that a link names if that is what the member has chosen. Fails when there is none. */
export async function readSource(path: string, followsLinks: boolean): Promise<SourceState> {
  const found = await (followsLinks ? stat : lstat)(path);
  if (!found.isFile()) throw Object.assign(new Error(`${path} is no file`), { code: "ENOENT" });
  return stateOf(found);
}

/** "touched": renamed, say, or with other rights. Its content may be another one all the same: times can be set. */
export function compareSources(one: SourceState, other: SourceState): "same" | "touched" | "changed" {
  const isSame = one.size === other.size && one.statIno === other.statIno && one.mtimeMs === other.mtimeMs;
  if (!isSame) return "changed";
  return one.ctimeMs === other.ctimeMs ? "same" : "touched";
}

export const digestOfKey = (key: string): string => createHash("sha256").update(key).digest("hex");

/** For a row, with what the content is stored with. */
export function writeSource(state: SourceState, seal: Seal | undefined): string {
  const stored = seal && { cipher: seal.cipher, keyDigest: digestOfKey(seal.key) };
  return JSON.stringify({ ...state, ...stored } satisfies SourceState);
}

/** As it was noted in a row; nothing when it was not. */
export const readNoted = (source: string): SourceState | undefined => readTravelled(source);
