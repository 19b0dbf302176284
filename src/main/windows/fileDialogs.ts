import { stat } from "node:fs/promises";
import type { AppWindow, Dialogs, FileFilter } from "@/desktop/types";

export type ChosenFile = { readonly path: string; readonly size?: number };
/** "storage" is the place of the drive folder. */
export type ChoiceKind = "file" | "directory" | "all" | "storage";

const titles = {
  file: "上传文件",
  directory: "上传文件夹",
  all: "上传",
  storage: "修改存储目录",
} as const satisfies Record<ChoiceKind, string>;

/** The member sees which window asks. */
function bringUp(window: AppWindow | undefined): AppWindow | null {
  window?.show();
  window?.focus();
  return window ?? null;
}

/** The chosen folder as the only entry; empty when the member has changed his mind. */
export async function showSaveDialog(dialogs: Dialogs, mainWindow: AppWindow | undefined): Promise<readonly string[]> {
  const options = { title: "另存为", files: false, folders: true, multiple: false, createFolders: true, buttonLabel: "保存" };
  return (await dialogs.open(bringUp(mainWindow), options)) ?? cancel("User cancel save");
}

/** Files or folders of this machine, for an upload, or the folder in which the drive is to lie. */
export async function showOpenDialog(
  dialogs: Dialogs,
  owner: AppWindow | undefined,
  kind: ChoiceKind,
  multiple = true,
  withSize = false,
  filters: readonly FileFilter[] = [],
): Promise<readonly ChosenFile[]> {
  const files = kind === "file" || kind === "all";
  const what = { title: titles[kind], files, folders: kind !== "file", createFolders: kind === "storage" };
  const options = { ...what, multiple, ...(filters.length > 0 ? { filters } : {}) };
  const paths = (await dialogs.open(bringUp(owner), options)) ?? cancel("User cancel upload");
  return Promise.all(paths.map(async (path) => (withSize ? { path, size: (await stat(path)).size } : { path })));
}

/** Callers tell it from a failure by the mark, and say nothing. */
function cancel(message: string): never {
  throw Object.assign(new Error(message), { __CANCEL__: true });
}
