/*
 * Builds a desktop from fixed settings, with its data, temporary and document folders all in the
 * one folder given, and hands it over only when it has the single instance lock and the app is
 * ready.
 */
import { fileURLToPath } from "node:url";
import { entryFile } from "@/common/entryFile";
import { readUpdateService } from "@/common/updateService";
import { createDesktop, type ChromiumDesktop } from "@/desktop/chromium";

/** The desktop without the program on it: for a process of its own, because a desktop ends with its process. */
export async function startBareDesktop(profile: string): Promise<ChromiumDesktop> {
  const desktop = await createDesktop({
    app: {
      name: "Nimbra",
      version: "0",
      appPath: profile,
      isPackaged: false,
      isDevRun: true,
      locale: "zh-CN",
      paths: { userData: profile, temp: profile, exe: profile, documents: profile, downloads: profile, desktop: profile },
      args: [],
      command: [],
    },
    versionCode: "0",
    display: undefined,
    debugPages: false,
    icon: fileURLToPath(new URL("../pages/nimbra.svg", entryFile("_"))),
    pagesFolder: fileURLToPath(new URL("../pages", entryFile("_"))),
    outsideSchemes: new Set(),
    heldChannels: [],
    mayChangeDesktop: false,
    updates: readUpdateService(),
    reportFault: console.error,
  });
  // Both steps are awaited one after the other, so a caller never holds a desktop that is still
  // starting; if either rejects, so does the start.
  await desktop.app.takeSingleInstanceLock();
  await desktop.app.whenReady();
  return desktop;
}
