import { Call } from "@/common/contract/call";

export type WindowGeometry = { readonly width: number; readonly height: number; readonly x?: number; readonly y?: number };

/** An older content of a file. */
export type FileVersion = { readonly id: string; readonly fileId: string };

export const windowManager = {
  getMainWindowSizeAndPosition: new Call<() => Promise<WindowGeometry>>(),
  /** Where that content is fetched, and the cookie that the fetch needs. Who only looks leaves no download in the file's records. */
  getHistoryDownloadItem: new Call<
    (
      version: FileVersion,
      isOnlyLook?: boolean,
    ) => Promise<{ readonly url: string; readonly cookie_name: string; readonly cookie_value: string }>
  >(),
};
