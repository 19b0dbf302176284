/*
 * Builds the services that belong to the machine and not to a member: updates, the proxy,
 * shortcuts, the pipe and the performance dump. They are made from the host and the program's
 * shared parts, and take no sign-in as an argument. Where one of them does need a member's data,
 * it looks up the present sign-in when it is called.
 */
import { FileListAutomation } from "@/node/automation/filelist/FileListAutomation";
import type { ServiceHost } from "@/node/service/ServiceHost";
import { ProxySettingManager } from "@/node/service/account/ProxySettingManager";
import { TollanManager } from "@/node/service/account/TollanManager";
import type { Stores } from "@/node/service/createStores";
import { createNimbraPipeIpc } from "@/node/service/halyx/NimbraPipeIpc";
import type { Session } from "@/node/service/createSession";
import type { SignIns } from "@/node/service/login/SignIns";
import { PerformanceDumper } from "@/node/service/reporter/PerformanceDumper";
import type { Reports } from "@/node/service/createReports";
import type { Network } from "@/node/service/createNetwork";
import type { RestManager } from "@/node/service/rest/RestManager";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import { AutoUpdateManager } from "@/node/service/update/AutoUpdateManager";
import { ShortcutManager } from "@/node/service/shortcut/ShortcutManager";

type Parts = Pick<Network, "proxy" | "road"> &
  Pick<Session, "account"> &
  Pick<Stores, "proxySettings"> &
  Pick<Reports, "report"> & {
    readonly rest: RestManager;
    /**
     * Kept whole instead of as a single sign-in: the file list automation goes through
     * `signIns.now` at each call and so gets the tables of whoever is signed in then. Its type
     * argument is `unknown` because nothing here touches the services of a sign-in.
     */
    readonly signIns: SignIns<unknown>;
    readonly shell: ShellManager;
  };

/** What concerns the machine and the program, whoever is signed in. */
export function createMachineServices(host: ServiceHost, parts: Parts) {
  // `getRenderRequestMap` is passed on as it is, without its host, so it has to work as a plain
  // function.
  const { paths, preference, invokeShell, getRenderRequestMap } = host;
  const { rest, signIns, proxySettings, proxy, shell, report } = parts;
  return {
    autoUpdateManager: new AutoUpdateManager(parts.road, parts.account, invokeShell),
    NimbraPipeIpc: createNimbraPipeIpc(invokeShell),
    ProxySettingManager: new ProxySettingManager(proxySettings, proxy, invokeShell),
    TollanManager: new TollanManager(rest),
    ShortcutManager: new ShortcutManager({ executable: paths.exe, preference, invokeShell, report }),
    PerformanceDumper: new PerformanceDumper({
      temp: paths.temp,
      userData: paths.userData,
      // The arrow function calls the method on `rest`, which a bare reference would lose, and
      // fetches the map when a dump asks for it, not now.
      getPostMap: () => rest.getPostMap(),
      getRenderRequestMap,
      automation: new FileListAutomation(async () => signIns.now.signIn.tables.files.getSqliteHelper()),
      shell,
    }),
  };
}
