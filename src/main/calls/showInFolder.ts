import { access } from "node:fs/promises";
import { dirname } from "node:path";
import type { SystemShell } from "@/desktop/types";

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

/** A folder of which nothing has come to this machine is not there: then the nearest one above it is opened. */
export async function showInFolder(system: Pick<SystemShell, "openPath" | "showInFolder">, path: string): Promise<void> {
  if (await exists(path)) return system.showInFolder(path);
  let above = dirname(path);
  while (above !== dirname(above) && !(await exists(above))) above = dirname(above);
  await system.openPath(above);
}
