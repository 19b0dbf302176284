import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { startCommandVariable } from "@/common/constants/startCommand";
import { userFolders } from "@/desktop/system/folders";
import type { PathName } from "@/desktop/types";

/** What this start of the program was asked to do. */
export type Launch = {
  readonly userData: string;
  /** Signs in by itself, as if there were no Halyx. */
  readonly isStandalone: boolean;
  /** The socket of Halyx; without it nobody can be followed. */
  readonly halyx: string;
  readonly isHeadless: boolean;
  /** Lets a debugger look into the pages, and tells on standard output when the main window shows. */
  readonly debugPages: boolean;
  readonly ports: number | undefined;
  /** Started by the system at login. */
  readonly isHidden: boolean;
  /** Starts the program again as the user has started it, without what this one start was asked to do. */
  readonly command: readonly string[];
  /** What a start that takes the place of this one goes on with. */
  readonly passedOn: readonly string[];
  /** Links open the usual profile. Another one, as of a test, enters itself into the desktop only when it is told to. */
  readonly mayRegisterLinks: boolean;
};

/** Unknown arguments are left alone: the last one of a second start may be an address to open. */
export function readLaunch(args: readonly string[]): Launch {
  const { values } = parseArgs({
    args: [...args],
    strict: false,
    options: {
      "user-data": { type: "string" },
      halyx: { type: "string" },
      ports: { type: "string" },
      headless: { type: "boolean" },
      "debug-pages": { type: "boolean" },
      hidden: { type: "boolean" },
      "register-links": { type: "boolean" },
      standalone: { type: "boolean" },
    },
  });
  const text = (value: unknown): string => (typeof value === "string" ? value : "");
  const configFolder = process.env["XDG_CONFIG_HOME"] || join(homedir(), ".config");
  const usualProfile = join(configFolder, "Nimbra");
  const userData = resolve(text(values["user-data"]) || usualProfile);
  return {
    userData,
    isStandalone: values.standalone === true,
    halyx: values.standalone === true ? "" : text(values.halyx),
    isHeadless: values.headless === true,
    debugPages: values["debug-pages"] === true,
    ports: Number(text(values.ports)) || undefined,
    isHidden: values.hidden === true,
    command: readCommand(userData, args),
    passedOn: args.filter((arg) => ownWays.has(arg)),
    mayRegisterLinks: values["register-links"] === true || userData === usualProfile,
  };
}

/** How this start runs. One by a link or at login has a screen, no port open for debuggers, and follows Halyx. */
const ownWays: ReadonlySet<string> = new Set(["--headless", "--debug-pages", "--standalone"]);

function readCommand(userData: string, args: readonly string[]): readonly string[] {
  const around = process.env[startCommandVariable];
  const [program = "", ...given] = around ? (JSON.parse(around) as string[]) : [process.argv[1] ?? "", ...args];
  const lasting = given.filter(
    (arg) => arg.startsWith("--") && arg !== "--hidden" && !ownWays.has(arg) && !arg.startsWith("--user-data"),
  );
  return [process.execPath, ...process.execArgv, program, `--user-data=${userData}`, ...lasting];
}

/** Where the application finds and keeps things. */
export function applicationPaths(userData: string, program: string): Readonly<Record<PathName, string>> {
  return { userData, temp: tmpdir(), exe: program, ...userFolders() };
}
