import { adminServerOrigin } from "@/common/adminServerOrigin";
import type { AdminServerConfig } from "@/common/contract/mainService";
import type { CodePlace } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import type { SignInService } from "@/common/signInService";
import type { Sessions } from "@/desktop/types";
import { codePartition } from "@/main/lib/codePartition";

/**
 * A sign-in by a code that a phone scans. It opens a session at the drive server of the build: Halyx, which knows that of its own
 * company, is silent or not there at all.
 */
export class CodeSignIn {
  private readonly log = new Logger("CodeSignIn");
  private isChosen = false;

  private readonly drive: string;

  constructor(
    private readonly service: SignInService,
    private readonly sessions: Sessions,
    private readonly isStandalone: () => Promise<boolean>,
  ) {
    this.drive = adminServerOrigin(service.drive);
  }

  /** The drive server that counts in place of Halyx' word; beside a Halyx from the code until somebody signs out, or in by Halyx. */
  async findDrive(): Promise<AdminServerConfig | undefined> {
    return this.isChosen || (await this.isStandalone()) ? this.service.drive : undefined;
  }

  /** Beside a Halyx: without one every sign-in comes by a code. */
  isInUse(): boolean {
    return this.isChosen;
  }

  /** Before a code is shown: the last member's cookies could answer for the next one. */
  async begin(): Promise<CodePlace> {
    const { cacert_path: caFile } = this.service.drive;
    this.isChosen = true;
    this.sessions.trustCompany(caFile ? { base: this.drive, caFile } : null);
    await this.removeCookies();
    return { code: this.service.qrCode, drive: this.drive };
  }

  /** Nobody is signed in by a code any more. */
  end(): void {
    if (!this.isChosen) return;
    this.isChosen = false;
    void this.forgetCookies();
  }

  /** The local service has the session that they open, and nobody else needs it. */
  async forgetCookies(): Promise<void> {
    await this.removeCookies().catch((error: unknown) => this.log.error("the cookies of the scan are still there", error));
  }

  private async removeCookies(): Promise<void> {
    const { cookies } = this.sessions.named(codePartition);
    for (const { name } of await cookies.get({ url: this.drive })) await cookies.remove(this.drive, name);
  }
}
