/*
 * Gives the system dialog one typed function for each channel of the bridge, so that its component
 * can be tested with a plain object in place of the shell.
 */
import type { PageBridge } from "@/common/contract/pageBridge";
import { type DialogAnswer, dialogChannels, type DialogQuestion, type FolderContent } from "@/common/contract/systemDialog";

/** What the dialog asks of the shell. */
export type DialogShell = {
  readonly question: () => Promise<DialogQuestion>;
  readonly ready: (heightPixels: number) => Promise<unknown>;
  readonly list: (folder: string) => Promise<FolderContent>;
  readonly isThere: (path: string) => Promise<boolean>;
  readonly createFolder: (folder: string, name: string) => Promise<string>;
  readonly answer: (answer: DialogAnswer) => Promise<unknown>;
};

/**
 * Needs nothing of the bridge but invoke. The casts only name the types of the answers and check
 * nothing at run time, so they have to match what the other side of each channel returns.
 */
export const createDialogShell = ({ invoke }: Pick<PageBridge, "invoke">): DialogShell => ({
  question: () => invoke(dialogChannels.question) as Promise<DialogQuestion>,
  ready: (heightPixels) => invoke(dialogChannels.ready, heightPixels),
  list: (folder) => invoke(dialogChannels.list, folder) as Promise<FolderContent>,
  isThere: (path) => invoke(dialogChannels.isThere, path) as Promise<boolean>,
  createFolder: (folder, name) => invoke(dialogChannels.createFolder, folder, name) as Promise<string>,
  answer: (answer) => invoke(dialogChannels.answer, answer),
});
