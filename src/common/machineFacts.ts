import type { PageFacts } from "@/common/contract/pageBridge";

type Machine = Pick<PageFacts, "platform" | "release" | "hostName" | "hardwareHash">;

/** What is used here of Node's modules: pages load this file too, and have none of them. */
type NodeModules = {
  readonly "node:os": {
    hostname(): string;
    release(): string;
    networkInterfaces(): Readonly<Record<string, ReadonlyArray<{ readonly mac: string }> | undefined>>;
  };
  readonly "node:crypto": {
    createHash(name: "sha256"): { update(text: string): { digest(encoding: "hex"): string } };
  };
  readonly "node:fs": { readFileSync(file: string, encoding: "utf8"): string };
};

type Around = {
  readonly desktop?: { readonly facts: PageFacts };
  readonly process: {
    readonly platform: string;
    getBuiltinModule<Name extends keyof NodeModules>(name: Name): NodeModules[Name];
  };
};

const around = (): Around => globalThis as unknown as Around;

/** What the machine says of itself. Pages have it from the shell, all others ask the system. */
export const machineFacts = (): Machine => around().desktop?.facts ?? ownFacts;

const ownFacts: Machine = {
  get platform() {
    return around().process.platform;
  },
  get release() {
    return around().process.getBuiltinModule("node:os").release();
  },
  get hostName() {
    return around().process.getBuiltinModule("node:os").hostname();
  },
  get hardwareHash() {
    try {
      return readHardwareHash();
    } catch {
      return "-0";
    }
  },
};

const hardwareAddress = /(?:[a-z0-9]{1,2}[:-]){5}[a-z0-9]{1,2}/i;
/** The last one belongs to a device that many machines of one maker have. */
const sharedAddresses: ReadonlySet<string> = new Set(["00:00:00:00:00:00", "ff:ff:ff:ff:ff:ff", "ac:de:48:00:11:22"]);

function readHardwareHash(): string {
  const { process } = around();
  const hash = (text: string): string => process.getBuiltinModule("node:crypto").createHash("sha256").update(text).digest("hex");
  const addresses = Object.values(process.getBuiltinModule("node:os").networkInterfaces()).flatMap((one) => one ?? []);
  const address = addresses.find(({ mac }) => hardwareAddress.test(mac) && !sharedAddresses.has(mac));
  if (address) return hash(address.mac).slice(0, 16);
  return hash(process.getBuiltinModule("node:fs").readFileSync("/etc/machine-id", "utf8").trim());
}
