import { LettrioWindowController } from "@/main/faces/lettrio/LettrioWindowController";
import type { ShellModuleTable } from "@/main/lib/ShellModule";
import type { Shell } from "@/main/shell/index";

/** Gives online documents their windows. Answers what pages may call of them by name. */
export function addLettrioFace(shell: Shell) {
  const windows = new LettrioWindowController(shell);
  shell.commonWindows.addFace(windows);
  return { LettrioWindowController: windows, LettrioSchemaProtocolController: {} } satisfies Partial<ShellModuleTable>;
}
