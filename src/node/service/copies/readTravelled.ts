import type { FileState } from "@/node/service/disk/Stats";

/** What a file was before the first byte of it went up, as it was noted in the row's `uploadSource`; nothing when it was not. */
export function readTravelled(source: string): FileState | undefined {
  try {
    return JSON.parse(source) as FileState;
  } catch {
    return undefined;
  }
}
