import type { PageBridge } from "@/common/contract/pageBridge";
import type { ShellGlobals } from "@/common/contract/shellModules";

/** What the shell publishes under a name; calling its functions runs them in the shell. */
export type GetGlobal = <Name extends keyof ShellGlobals>(name: Name) => ShellGlobals[Name];

export function createGetGlobal(bridge: PageBridge): GetGlobal {
  return <Name extends keyof ShellGlobals>(name: Name) => bridge.getGlobal(name) as ShellGlobals[Name];
}
