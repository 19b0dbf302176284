import { randomBytes } from "node:crypto";

const codeLifeMs = 5 * 60_000;

/** The host app gives out a code, the drive server takes it once. */
export class SignInCodes {
  private readonly given = new Map<string, { readonly vid: bigint; readonly untilMs: number }>();

  give(vid: bigint, lifeMs = codeLifeMs): { code: string; vcode: string } {
    const [code, vcode] = [randomBytes(16).toString("hex"), randomBytes(4).toString("hex")];
    this.given.set(`${code}|${vcode}`, { vid, untilMs: Date.now() + lifeMs });
    return { code, vcode };
  }

  /** `joined`: both codes as the drive server gets them, "code|vcode". */
  take(joined: string): bigint | undefined {
    const found = this.given.get(joined);
    this.given.delete(joined);
    return found && found.untilMs > Date.now() ? found.vid : undefined;
  }
}
