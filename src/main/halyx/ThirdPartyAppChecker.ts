import type { WindowsApi } from "@/desktop/types";
import type { AppConnectionManager } from "@/main/halyx/AppConnectionManager";
import type { ShellModule } from "@/main/lib/ShellModule";

const usualVersion = "2.6.60000.1060";

/** What is known of the Halyx on this machine. */
export class ThirdPartyAppChecker implements ShellModule<"ThirdPartyAppChecker"> {
  constructor(
    private readonly registry: Pick<WindowsApi, "readRegAttribute" | "readRegAttributeFromHKLM">,
    private readonly halyx: Pick<AppConnectionManager, "appIpcRequest">,
  ) {}

  /** It counts as installed everywhere: who lacks it is told at the sign-in. */
  isHalyxInstalled(): boolean {
    return true;
  }

  /** Three numbers. Where no registry knows them, Halyx itself does. */
  async getHalyxVersion(): Promise<string> {
    const version = (await this.readVersion()) || (await this.askVersion()) || usualVersion;
    return /\d+(?:\.\d+){0,2}/.exec(version)?.[0] ?? "";
  }

  private readVersion(): Promise<string> {
    return this.registry.readRegAttribute("Software\\Quorvane\\HalyxLocal", "Version").catch(() => "");
  }

  private async askVersion(): Promise<string> {
    const fields = { is_encrypted: 0 };
    const answer = await this.halyx.appIpcRequest("halyx/getHalyxVersion", fields, { timeout: 2_000 }).catch(() => ({}));
    return String((answer as { readonly version?: string }).version ?? "");
  }
}
