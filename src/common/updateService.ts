import { updates } from "../../package.json";

/** Where new versions come from. */
export type UpdateService = {
  readonly address: string;
  /** The maker's Ed25519 key, in base64 of its DER form: what it has not signed is never installed. */
  readonly publicKey: string;
  /** Asked over plain HTTP whether the running version is broken, for programs that can do no more than that. */
  readonly queryAddress: string;
  readonly hotCheckMs: number;
  /**
   * Installs a package; empty where no program does. Its path and its SHA-256 become the last arguments: whoever installs with more
   * rights than the user's copies it to where nobody else writes, and compares it there.
   */
  readonly installCommand: readonly string[];
};

/** That of the build, unless whoever starts the program names another, as the sample does. */
export function readUpdateService(): UpdateService {
  const named = process.env["NB_UPDATES"];
  return named ? (JSON.parse(named) as UpdateService) : updates;
}
