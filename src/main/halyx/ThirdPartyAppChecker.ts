import type { WindowsApi } from "@/desktop/types";
import type { AppConnectionManager } from "@/main/halyx/AppConnectionManager";
import type { ShellModule } from "@/main/lib/ShellModule";

const usualVersion = "2.6.60000.1060";

const threeNumbers = /\d+(?:\.\d+){0,2}/;

/** What is known of the Halyx on this machine. */
export class ThirdPartyAppChecker implements ShellModule<"ThirdPartyAppChecker"> {
  private lettrio?: Promise<string | false>;

  constructor(
    private readonly registry: Pick<WindowsApi, "readRegAttribute" | "readRegAttributeFromHKLM">,
    private readonly halyx: Pick<AppConnectionManager, "appIpcRequest">,
  ) {}

  /** It counts as installed everywhere: who lacks it is told at the sign-in. */
  isHalyxInstalled(): boolean {
    return true;
  }

  /** The program for documents beside this one: its version, if it is there. Asked once, until `refresh` is set. */
  checkLettrioInstalled(refresh = false): Promise<string | false> {
    if (refresh) this.lettrio = undefined;
    this.lettrio ??= this.findVersion("Software\\Quorvane\\Lettrio");
    return this.lettrio;
  }

  private async findVersion(key: string): Promise<string | false> {
    const read = (name: string): Promise<string> => this.registry.readRegAttribute(key, name).catch(() => "");
    const [executable, version] = await Promise.all([read("Executable"), read("Version")]);
    return executable !== "" && threeNumbers.test(version) && version;
  }

  /** Three numbers. Where no registry knows them, Halyx itself does. */
  async getHalyxVersion(): Promise<string> {
    const version = (await this.readVersion()) || (await this.askVersion()) || usualVersion;
    return threeNumbers.exec(version)?.[0] ?? "";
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
