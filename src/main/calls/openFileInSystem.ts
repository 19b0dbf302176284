import { open, stat } from "node:fs/promises";
import { basename } from "node:path";
import { orNothing } from "@/common/node/orNothing";
import { platformBranch } from "@/common/platformBranch";
import { broadcast } from "@/main/windows/broadcast";
import type { Shell } from "@/main/shell/index";

const listed = (names: string): readonly string[] => names.split(" ");

/** Shown in their folder while the company names no kinds of its own. */
const usualSuffixes = listed(
  ".exe .sys .com .dll .bat .js .zip .7z .rar .bz2 .gz .tar .tbz .tgz .cab .gzip .bzip2 .deb .xz .wim .lzh",
);

/** Opening one of these runs what is in it, on one system or another. */
const runnableSuffixes = new Set(
  listed(
    ".desktop .sh .bash .zsh .csh .ksh .run .bin .appimage .jar .py .pyw .pl .rb .php .exe .com .scr .pif .cpl .msi .msp .bat .cmd .ps1 .js .jse .vbs .vbe .wsf .wsh .hta .lnk .reg .command .app",
  ),
);

/** Starts of a program for Linux, one for Windows, and a script. */
const runnableStarts = ["\x7fELF", "MZ\x90", "#!"];

/** With its dot, in lower case. A name that is nothing else counts as well: systems go by it all the same. */
const suffixOf = (path: string): string => /\.[^.]*$/.exec(basename(path))?.[0].toLowerCase() ?? "";

/** Opens the file with the system's program for it; what may do harm is shown in its folder. Every window hears of it. */
export async function openFileInSystem({ desktop, store, invoke }: Shell, path: string): Promise<void> {
  if (!(await stat(path).catch(orNothing))) throw new Error("FileNotExist");
  const { suffixNameList = [] } = store.state.config.serviceConfig;
  const isOnlyShown = isNamedBy(suffixNameList.length > 0 ? suffixNameList : usualSuffixes, path) || (await isRunnable(path));
  await (isOnlyShown ? desktop.system.showInFolder(path) : desktop.system.openPath(path));
  broadcast(desktop, "MSG_FILE_OPEN", path);
  const sublogid = platformBranch() === "win" ? 12 : 13;
  invoke("ReportManager.moniter", { sublogid }, { biz: "nimbra_IDKey" }).catch(() => {}); // logged by the client
}

/** The list holds whole names and suffixes, these with or without their dot; upper case is the same as lower case. */
function isNamedBy(list: readonly string[], path: string): boolean {
  const name = basename(path).toLowerCase();
  const suffix = suffixOf(name);
  return list.some((entry) => {
    const wanted = entry.toLowerCase();
    return wanted === name || (suffix !== "" && (wanted === suffix || `.${wanted}` === suffix));
  });
}

async function isRunnable(path: string): Promise<boolean> {
  if (runnableSuffixes.has(suffixOf(path))) return true;
  if (!(await stat(path)).isFile()) return false;
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4, 0);
    const start = buffer.toString("latin1", 0, bytesRead);
    return runnableStarts.some((known) => start.startsWith(known));
  } finally {
    await file.close();
  }
}
