import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";

/** In milliseconds since the epoch. */
type LaunchTimes = Readonly<Record<"processStart" | "shellStart" | "shellReady" | "mainWindowShown", number>>;

/** Something held the start up that says nothing about the program, such as a machine that went to sleep. */
const longestMs = 60_000;

/** How long a member waited for the main window; with a sign-in page in between the figures would measure him. */
export function reportLaunchTimes(times: LaunchTimes, wasLoginPageShown: boolean): void {
  const { processStart, shellStart, shellReady, mainWindowShown } = times;
  const waited = { shell: shellReady - shellStart, mainWindow: mainWindowShown - shellReady, all: mainWindowShown - shellStart };
  new Logger("main/reportLaunchTimes").info("launch times in ms", waited, "after a sign-in page:", wasLoginPageShown);
  if (wasLoginPageShown || Math.max(waited.shell, waited.mainWindow, waited.all) > longestMs) return;
  const events = {
    main_launch_timing_init_shell: waited.shell,
    main_launch_timing_init_mainwindow: waited.mainWindow,
    main_launch_timing_init_showwindow: waited.all,
    main_launch_timing_from_processStart_to_shellStart: shellStart - processStart,
  };
  for (const [name, timeMs] of Object.entries(events)) lumiq.onEvent(name, { commonValue: Math.round(timeMs), login: 0 });
}
