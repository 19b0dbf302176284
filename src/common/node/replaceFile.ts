import { renameSync, rmSync, writeFileSync } from "node:fs";

/** Gives a small file its new content in one step: a crash or a full disk leaves the old one whole. */
export function replaceFile(file: string, text: string): void {
  const draft = `${file}.${process.pid}`;
  try {
    writeFileSync(draft, text, { mode: 0o600, flush: true });
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
