import { spawn, spawnSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { replaceFile } from "@/common/node/replaceFile";

/** What the application does to its own process and to the user's desktop. */
export interface Machine {
  /** Makes `command` the program that opens addresses of the scheme; the address becomes its last argument. */
  registerScheme(word: string, command: readonly string[]): void;
  /** Starts a program that outlives this process. */
  launch(command: readonly string[]): void;
  exit(code: number): never;
}

export const thisMachine = (name: string, mayChangeDesktop: boolean): Machine => ({
  registerScheme(word, command) {
    if (mayChangeDesktop) registerScheme(name, word, command);
  },
  launch([program = "", ...args]) {
    spawn(program, args, { detached: true, stdio: "ignore" }).unref();
  },
  exit: (code) => process.exit(code),
});

function registerScheme(name: string, word: string, command: readonly string[]): void {
  if (!/^[a-z][a-z0-9+.-]*$/.test(word)) throw new Error(`"${word}" is no scheme`);
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "applications");
  const file = `${word}-handler.desktop`;
  const type = `x-scheme-handler/${word}`;
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Exec=${command.map(quoteArgument).join(" ")} %u`,
    "NoDisplay=true",
    `MimeType=${type};`,
  ];
  mkdirSync(folder, { recursive: true });
  replaceFile(join(folder, file), `${lines.join("\n")}\n`);
  const answer = spawnSync("xdg-mime", ["default", file, type], { stdio: "ignore" });
  if (answer.error) throw answer.error;
  if (answer.status !== 0) throw new Error(`xdg-mime ended with code ${answer.status}`);
}

/** Quoted once for the command line, and its backslashes once more for the file's own text rules. */
function quoteArgument(argument: string): string {
  if (/[\n\r]/.test(argument)) throw new Error("a command in a .desktop file cannot hold a line break");
  const quoted = `"${argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`;
  return quoted.replaceAll("\\", "\\\\");
}
