import { spawnSync } from "node:child_process";
import { closeSync, openSync } from "node:fs";

/**
 * The kernel's lock on a file: free at once when its holder dies, however it dies. Only the file's owner can open it, so
 * nobody else can hold it. The file stays: were it removed, two could each lock a file of that name.
 */
export class FileLock {
  private file = -1;

  constructor(private readonly path: string) {}

  /** False while another process holds it. */
  take(): boolean {
    const file = openSync(this.path, "a", 0o600);
    // The lock belongs to the open file, not to the program that asks for it: it outlives that program.
    const answer = spawnSync("flock", ["--exclusive", "--nonblock", "3"], { stdio: ["ignore", "ignore", "ignore", file] });
    if (answer.status === 0) this.file = file;
    else closeSync(file);
    if (answer.error) throw answer.error;
    return answer.status === 0;
  }

  release(): void {
    if (this.file >= 0) closeSync(this.file);
    this.file = -1;
  }
}
