import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** All tests of a run keep their temporary files in one folder: what is written late, or by a killed process, goes with it. */
export default function useOneFolder(): () => void {
  const folder = mkdtempSync(join(tmpdir(), "nb-"));
  process.env["TMPDIR"] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
