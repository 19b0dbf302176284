import { execFile } from "node:child_process";
import { promisify } from "node:util";

const onlyAscii = "ANSI_X3.4-1968";

/**
 * Settings for a browser that is to know files by any name. It reads names in the encoding of the system's language; where that
 * language is not installed, a dropped file with a Chinese name has no path, or is left out.
 */
export async function nameEncoding(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  const { stdout } = await promisify(execFile)("locale", ["charmap"], { env: environment }).catch(() => ({ stdout: "" }));
  if (stdout.trim() !== onlyAscii) return {};
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = environment;
  return { LC_ALL: "C.UTF-8", LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG }; // what it says stays in the member's language
}
