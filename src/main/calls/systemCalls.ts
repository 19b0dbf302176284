/*
 * Answers the local service's calls about paths, files, links, the clipboard and restarting. Most
 * go straight to the desktop; opening files and showing folders have functions of their own, which
 * decide between opening and showing.
 */
import { noFilesMark } from "@/common/constants/noFilesMark";
import type { MainSystemCalls } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import { openFileInSystem } from "@/main/calls/openFileInSystem";
import { showInFolder } from "@/main/calls/showInFolder";
import { findLink } from "@/main/start/findLink";
import { obeyLink } from "@/main/start/obeyLink";
import type { Shell } from "@/main/shell/index";

const log = new Logger("systemCalls");

export const createSystemCalls = (shell: Shell): MainSystemCalls => {
  const { app, system, windowsApi } = shell.desktop;
  // The clipboard list is stripped of empty entries and of `noFilesMark`, so it can come back
  // empty.
  return {
    "mainService.getIsAutoRun": () => shell.isAutoRun(),
    "mainService.getLocale": () => app.locale(),
    "mainService.getTempPath": () => app.path("temp"),
    "mainService.getUserDataPath": () => app.path("userData"),
    "mainService.openFileInSystem": (path) => openFileInSystem(shell, path),
    "mainService.showInFolder": (path) => showInFolder(system, path),
    "mainService.quickLookWithLocalPath": (path) => log.info(`no quick look here: ${path}`),
    "mainService.openSchemeUrl": async (url) => {
      // A link that `findLink` recognises is obeyed inside the program; other addresses go to the
      // system.
      const link = findLink([url]);
      if (link === undefined) await system.openExternal(url);
      else obeyLink(shell.dispatcher, link);
    },
    "mainService.readFileListFromClipBoard": () =>
      windowsApi.readFileListFromClipBoard().filter((path) => path !== "" && path !== noFilesMark),
    "mainService.deleteAllShotcutInDesktop": (face) => windowsApi.deleteAllShotcutInDesktop(face),
    "mainService.relaunchApp": () => {
      // The relaunch is asked for first, while the program still runs; `quit` then ends this run.
      app.relaunch();
      app.quit();
    },
  };
};
