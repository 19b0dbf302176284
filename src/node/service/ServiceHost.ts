import type { Cleanup } from "@/common/cleanup";
import type { ServiceName, ServiceOf } from "@/common/contract/calls";
import type { Preference } from "@/common/node/Preference";
import type { Sealer } from "@/common/node/sealer";
import type { InvokeShell } from "@/node/lib/invoke";
import type { PortRange } from "@/node/service/plugin/FileExplorerPluginServer";
import type { PathRecord } from "@/node/shellapp";

/** What the process gives its services. */
export type ServiceHost = {
  readonly paths: PathRecord;
  readonly invokeShell: InvokeShell;
  readonly preference: Preference;
  /** Seals credentials before they are stored. */
  readonly sealer: Sealer;
  /** Runs when the process ends in order: stores close here. */
  readonly cleanup: Cleanup;
  readonly plugInPorts: PortRange;
  /** How often pages have asked for each method. */
  readonly getRenderRequestMap: () => ReadonlyMap<string, number>;
};

/** The service objects that the invoke route reaches, by the names that callers use. */
export type Services = { readonly [Name in ServiceName]: ServiceOf<Name> };
