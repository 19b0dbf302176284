import { access, mkdir, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { RegistryValues } from "@/common/node/registry";

const bundleId = "com.quorvane.nimbra";
const runKey = "Software\\Microsoft\\Windows\\CurrentVersion\\Run";

/** The shell knows by it that nobody has asked for a window yet. */
const hidden = "--hidden";

type Switch = {
  readonly enabled: () => Promise<boolean>;
  readonly enable: () => Promise<void>;
  readonly disable: () => Promise<void>;
};

/** Whether the system starts the program when its user logs in. Failures of disk and registry reach the caller. */
export class AutoLaunch implements Switch {
  private readonly forms: Readonly<Record<string, Switch>>;

  constructor(
    executable: string,
    registry: RegistryValues,
    /** As the operating system calls itself. */
    private readonly system: string,
    home = homedir(),
  ) {
    this.forms = {
      Darwin: launchAgent(executable, join(home, "Library", "LaunchAgents", `${bundleId}.plist`)),
      Windows_NT: runValue(executable, registry),
    };
  }

  enabled = async (): Promise<boolean> => this.form().enabled();
  enable = async (): Promise<void> => this.form().enable();
  disable = async (): Promise<void> => this.form().disable();

  private form(): Switch {
    const form = this.forms[this.system];
    if (!form) throw new Error(`ERROR_NOT_SUPPORT_${this.system}`);
    return form;
  }
}

function launchAgent(executable: string, file: string): Switch {
  return {
    enabled: () =>
      access(file).then(
        () => true,
        () => false,
      ),
    async enable() {
      const { build } = await import("plist");
      await mkdir(dirname(file), { recursive: true }); // a new account has none
      await writeFile(file, build({ Label: bundleId, ProgramArguments: [executable, hidden], RunAtLoad: true }));
    },
    disable: () => rm(file),
  };
}

function runValue(executable: string, registry: RegistryValues): Switch {
  // Without quotation marks Windows would first try the path up to its first blank.
  const program = executable.includes(" ") ? `"${executable}"` : executable;
  return {
    enabled: async () => (await registry.read(runKey, bundleId)) !== "",
    enable: () => registry.write(runKey, bundleId, `${program} ${hidden}`),
    disable: () => registry.remove(runKey, bundleId),
  };
}
