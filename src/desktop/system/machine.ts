import { execFile, spawn } from "node:child_process";
import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { replaceFile } from "@/common/node/replaceFile";

/** What the application does to its own process and to the user's desktop. */
export interface Machine {
  /** Makes `command` the program that opens addresses of the scheme; the address becomes its last argument. */
  registerScheme(word: string, command: readonly string[]): void;
  /** Starts a program that outlives this process. */
  launch(command: readonly string[]): void;
  exit(code: number): never;
}

export function thisMachine(name: string, mayChangeDesktop: boolean, reportFault: (error: unknown) => void): Machine {
  /** All schemes go into one list, which `xdg-mime` reads and writes anew: of two at once the one would undo the other. */
  let registered = Promise.resolve();
  return {
    registerScheme(word, command) {
      if (mayChangeDesktop) registered = registered.then(() => registerScheme(name, word, command)).catch(reportFault);
    },
    launch([program = "", ...args]) {
      spawn(program, args, { detached: true, stdio: "ignore" }).unref();
    },
    exit: (code) => process.exit(code),
  };
}

/**
 * The entry names a script, which holds the command: outside a desktop environment `xdg-open` splits the line at blanks and takes
 * quotation marks for part of the words.
 */
async function registerScheme(name: string, word: string, command: readonly string[]): Promise<void> {
  if (!/^[a-z][a-z0-9+.-]*$/.test(word)) throw new Error(`"${word}" is no scheme`);
  const dataFolder = process.env["XDG_DATA_HOME"] || join(homedir(), ".local", "share");
  const [entries, scripts] = [join(dataFolder, "applications"), join(dataFolder, name.toLowerCase())];
  const script = join(scripts, `open-${word}`);
  const file = `${word}-handler.desktop`;
  const type = `x-scheme-handler/${word}`;
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Exec=${/^[\w/.+-]+$/.test(script) ? script : quoteArgument(script)} %u`,
    "NoDisplay=true",
    `MimeType=${type};`,
  ];
  await Promise.all([entries, scripts].map((folder) => mkdir(folder, { recursive: true })));
  replaceFile(script, `#!/bin/sh\nexec ${command.map(quoteForShell).join(" ")} "$1"\n`, 0o700);
  replaceFile(join(entries, file), `${lines.join("\n")}\n`);
  await promisify(execFile)("xdg-mime", ["default", file, type]);
}

const quoteForShell = (argument: string): string => `'${argument.replaceAll("'", "'\\''")}'`;

/** Quoted once for the command line, and its backslashes once more for the file's own text rules. */
function quoteArgument(argument: string): string {
  if (/[\n\r]/.test(argument)) throw new Error("a command in a .desktop file cannot hold a line break");
  const quoted = `"${argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`;
  return quoted.replaceAll("\\", "\\\\");
}
