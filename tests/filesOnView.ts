import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { onTestFinished, vi } from "vitest";

/** By the name of a file or folder. */
export const rowOf = (page: Page, name: string) =>
  page.locator("[role=row]", { has: page.locator("[data-name]").and(page.getByText(name, { exact: true })) });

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
  const { x = 0, y = 0, width = 0, height = 0 } = (await page.locator(over).boundingBox()) ?? {};
  const items = ids.length > 0 ? [{ mimeType: "nb_movefileids", data: JSON.stringify(ids) }] : [];
  const data = { items, files: [...files], dragOperationsMask: ids.length > 0 ? 16 : 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await client.send("Input.dispatchDragEvent", { type, x: x + width / 2, y: y + height / 2, data });
}
