import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { onTestFinished, vi } from "vitest";

/** By the name of a file or folder. */
export const rowOf = (page: Page, name: string) =>
  page.locator("[role=row]", { has: page.locator("[data-name]").and(page.getByText(name, { exact: true })) });

/** Where it stands. A list that is drawn anew has no place for a moment. */
export async function boxOf(place: Locator) {
  for (;;) {
    await place.waitFor();
    const box = await place.boundingBox();
    if (box) return box;
  }
}

/** Takes the place of the system's programs: notes what they are given. */
export async function catchOpenedFiles(folder: string): Promise<() => Promise<string>> {
  const [programs, notes] = [join(folder, "programs"), join(folder, "opened")];
  await mkdir(programs, { recursive: true });
  await writeFile(join(programs, "xdg-open"), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${notes}'\n`);
  await chmod(join(programs, "xdg-open"), 0o755);
  vi.stubEnv("PATH", `${programs}:${process.env["PATH"]}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  return () => readFile(notes, "utf8").catch(() => "");
}

/** As a file manager does it; with the ids of files of the drive, as a window of ours does. */
export async function dropFiles(
  page: Page,
  files: readonly string[],
  over = ".files_content",
  ids: readonly string[] = [],
): Promise<void> {
  const client = await page.context().newCDPSession(page);
  const { x, y, width, height } = await boxOf(page.locator(over));
  const items = ids.length > 0 ? [{ mimeType: "nb_movefileids", data: JSON.stringify(ids) }] : [];
  const data = { items, files: [...files], dragOperationsMask: ids.length > 0 ? 16 : 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await client.send("Input.dispatchDragEvent", { type, x: x + width / 2, y: y + height / 2, data });
}
