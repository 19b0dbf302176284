import { missions, operations } from "@/renderer/pages/gallery/transferSamples";

/** What the local service answers to the dialogs of the gallery, by the name of the function. */
export const answers: Readonly<Record<string, (...args: readonly unknown[]) => unknown>> = {
  "FileOperationManager.getTasks": () => operations,
  "MissionManager.getMissions": () => missions,
  "autoUpdateManager.getAutoUpdateInfo": () => ({ updateInfo: { version: "3.1.0" } }),
};
