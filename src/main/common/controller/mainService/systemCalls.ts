/*
 * Builds a table of calls that the operating system and the app object answer: paths, locale,
 * clipboard files, links, shortcuts and a restart. It keeps no state; desktop and isAutoRun are
 * taken from the shell once, when the table is made.
 */
import type { MainSystemCalls } from "@/common/contract/mainService";
import type { Shell } from "@/main/shell";

/** Lies on the clipboard in place of files while files of the drive are cut. */
const noFiles = "Nimbra:Empty";

export const createSystemCalls = ({ desktop, isAutoRun }: Shell): MainSystemCalls => {
  const { app, system, windowsApi } = desktop;
  return {
    "mainService.getIsAutoRun": () => isAutoRun(),
    "mainService.getLocale": () => app.locale(),
    "mainService.getTempPath": () => app.path("temp"),
    "mainService.getUserDataPath": () => app.path("userData"),
    "mainService.openSchemeUrl": (url) => system.openExternal(url),
    "mainService.readFileListFromClipBoard": () =>
      windowsApi.readFileListFromClipBoard().filter((path) => path !== "" && path !== noFiles),
    "mainService.deleteAllShotcutInDesktop": (face) => windowsApi.deleteAllShotcutInDesktop(face),
    "mainService.relaunchApp": () => {
      // The restart is requested first, while this process still runs; quit then ends it.
      app.relaunch();
      app.quit();
    },
  };
};
