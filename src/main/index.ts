import { fileURLToPath } from "node:url";
import { AppUtils } from "@/common/AppUtils";
import { Logger, setLogSink } from "@/common/logsink";
import { ConsoleLogger } from "@/common/logsink/ConsoleLogger";
import { systemSchemes } from "@/common/linkSchemes";
import { openLogFiles } from "@/common/node/logFiles";
import { logUncaughtErrors } from "@/common/node/badJS";
import { mapStacks } from "@/common/node/mapStacks";
import { buildInfo, version, versionCode } from "@/common/packageFacts";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";
import { readUpdateService } from "@/common/updateService";
import { ProcessType, setProcessType } from "@/common/utils/ProcessUtils";
import { createDesktop, type ChromiumDesktop } from "@/desktop/chromium";
import { HotScripts } from "@/main/updates/HotScripts";
import { heldChannels } from "@/main/heldChannels";
import { applicationPaths, readLaunch } from "@/main/launch";
import { markLaunch } from "@/main/markLaunch";
import { systemLocale } from "@/main/lib/systemLocale";
import { tellFailedStart } from "@/main/start/tellFailedStart";

const args = process.argv.slice(2);
const launch = readLaunch(args);
const log = new Logger("main/index");
const terminal = new ConsoleLogger("main/index");

/** Until the first window is there, nobody looks into the log for the reason why there is none. */
let isStarting = true;
const reportFault = (error: unknown): void => {
  if (isStarting) terminal.error(error);
  log.error("desktop", error);
};

function openDesktop(): Promise<ChromiumDesktop> {
  const program = process.argv[1] ?? ""; // these scripts may be newer ones, which don't start by themselves
  return createDesktop({
    app: {
      name: "Nimbra",
      version,
      appPath: fileURLToPath(new URL("../..", import.meta.url)),
      isPackaged: false,
      isDevRun: AppUtils.isDev(),
      locale: systemLocale(),
      paths: applicationPaths(launch.userData, program),
      args,
      command: launch.command,
      passedOn: launch.passedOn,
    },
    versionCode: String(versionCode),
    display: launch.isHeadless ? undefined : process.env["DISPLAY"],
    debugPages: launch.debugPages,
    icon: fileURLToPath(new URL("../pages/nimbra.svg", import.meta.url)),
    pagesFolder: fileURLToPath(new URL("../pages", import.meta.url)),
    outsideSchemes: new Set(systemSchemes.map((scheme) => `${scheme}:`)),
    heldChannels,
    mayChangeDesktop: launch.mayRegisterLinks,
    updates: readUpdateService(),
    reportFault,
  });
}

let flushLog: (() => Promise<void>) | undefined;

/** What was written until now is kept and goes first. */
function openLog(): () => Promise<void> {
  const { sink, flush } = openLogFiles(launch.userData);
  setLogSink(sink, process.pid);
  return flush;
}

async function main(): Promise<void> {
  const shellStartTime = Date.now();
  const desktop = await openDesktop();
  const { app } = desktop;
  if (!(await app.takeSingleInstanceLock())) app.exit(0);
  flushLog = openLog();
  // Ahead of the log's own handler, which writes the last lines.
  process.prependListener("exit", (code) => log.info(`${app.name} ${app.version} ends with code ${code}`));
  new HotScripts(launch.userData).settle(app.appPath);

  markLaunch("lock taken, browser starts");
  // The browser takes longest, so the rest of the shell is read only now, beside it.
  const [{ startApplication }, { HalyxSocket }, { forkService }] = await Promise.all([
    import("@/main/application"),
    import("@/main/halyx/HalyxSocket"),
    import("@/main/service/forkService"),
  ]);
  log.info("build", buildInfo, process.versions, process.platform);
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const)
    process.on(signal, () => {
      log.info(`app.quit ${signal}`);
      app.quit();
    });

  const transport = new HalyxSocket(launch.halyx);
  app.on("willQuit", () => transport.close());
  const started = startApplication({
    desktop,
    transport,
    preference: new Preference(launch.userData, new Sealer(launch.userData)),
    shellStartTime,
    forkService: (start) => forkService(app, shellStartTime, start),
    args,
    ports: launch.ports,
    isHidden: launch.isHidden,
    isStandalone: launch.isStandalone,
    onMainWindowShown() {
      isStarting = false;
      if (launch.debugPages) void desktop.debugAddress().then((address) => console.log(`ready ${address}`));
      else if (launch.isHeadless)
        console.log("Nimbra is running, without a display. --debug-pages opens its windows to a debugger.");
    },
  });
  app.on("beforeQuit", flushLog);
  await started;
}

mapStacks();
setProcessType(ProcessType.MAIN);
logUncaughtErrors();
main().catch(async (error: unknown) => {
  terminal.error(error);
  log.fatal("the program can't start", error);
  if (!launch.isHeadless) await tellFailedStart(error, launch.userData).catch((failure: unknown) => terminal.error(failure));
  await (flushLog ?? openLog())();
  process.exit(1);
});
