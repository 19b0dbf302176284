export type WindowGeometry = { readonly width: number; readonly height: number; readonly x?: number; readonly y?: number };

/** An older content of a file. */
export type FileVersion = { readonly id: string; readonly fileId: string };

export type WindowManagerCalls = {
  "windowManager.getMainWindowSizeAndPosition": () => Promise<WindowGeometry>;
  /** Where that content is fetched, and the cookie that the fetch needs. */
  "windowManager.getHistoryDownloadItem": (
    version: FileVersion,
  ) => Promise<{ readonly url: string; readonly cookie_name: string; readonly cookie_value: string }>;
};

export const windowManagerCallable: Readonly<Record<keyof WindowManagerCalls, true>> = {
  "windowManager.getMainWindowSizeAndPosition": true,
  "windowManager.getHistoryDownloadItem": true,
};
