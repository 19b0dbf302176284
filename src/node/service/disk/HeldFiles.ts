import { sep } from "node:path";
import { look, type FileState } from "@/node/service/disk/Stats";

export type Version = Pick<FileState, "size" | "mtimeMs">;
type Held = { readonly version: Version; readonly sinceMs: number; readonly nextMs: number };
type WrittenFile = { readonly path: string; readonly version: Version };

const longestMs = 86_400_000;

/**
 * Files that the program has taken out of their places. Whoever has one open goes on saving into it, wherever it is, and the system tells
 * nothing of that: so they are looked at, the longer ago it was the less often.
 */
export class HeldFiles {
  private readonly files = new Map<string, Held>();

  note(path: string, { size, mtimeMs }: Version): void {
    const now = performance.now();
    this.files.set(path, { version: { size, mtimeMs }, sinceMs: now, nextMs: now });
  }

  /** Told of until they are noted anew or gone. Whatever is not below `folder` was left behind when the drive moved: `OldPlace` sees to it. */
  async findWritten(folder: string): Promise<readonly WrittenFile[]> {
    const written: WrittenFile[] = [];
    const now = performance.now();
    for (const [path, held] of this.files) {
      if (!path.startsWith(folder + sep)) {
        this.files.delete(path);
        continue;
      }
      if (now < held.nextMs) continue;
      const { version, sinceMs } = held;
      const found = await look(path).catch(() => null); // closed to the member for a while, perhaps
      if (this.files.get(path) !== held) continue; // another one has come there
      if (found && (found.size !== version.size || found.mtimeMs !== version.mtimeMs)) written.push({ path, version: found });
      else if (found === undefined || now - sinceMs > longestMs) this.files.delete(path);
      else this.files.set(path, { ...held, nextMs: now + (now - sinceMs) / 10 });
    }
    return written;
  }
}
