import type { TextValues } from "@/common/texts/translator";

/** What the page of dialogs and message boxes is asked to show, once at its start. */
export type DialogQuestion = MessageQuestion | FileQuestion | MenuQuestion;

export type MessageQuestion = {
  readonly kind: "message";
  readonly title: string;
  readonly type: "none" | "info" | "error" | "warning" | "question";
  readonly hasAppIcon: boolean;
  readonly buttons: readonly string[];
  /** Answered by the Enter key. */
  readonly defaultId: number;
  readonly message: string;
  readonly detail: string;
  /** What `detail` names. */
  readonly values?: TextValues;
};

export type FileQuestion = {
  readonly kind: "files";
  readonly title: string;
  readonly files: boolean;
  readonly folders: boolean;
  readonly multiple: boolean;
  /** Something is to be written to the chosen place. */
  readonly canCreateFolders: boolean;
  readonly buttonLabel: string;
  readonly filters: ReadonlyArray<{ readonly name: string; readonly extensions: readonly string[] }>;
  readonly folder: string;
  readonly places: ReadonlyArray<{ readonly name: string; readonly path: string }>;
  /** Set when one file is to be written: its proposed name. */
  readonly saveName?: string;
};

export type MenuQuestion = { readonly kind: "menu"; readonly title: string; readonly entries: readonly MenuEntry[] };

/** Its place in the menu is its answer. One with neither is a line between others. */
export type MenuEntry = {
  readonly label?: string;
  readonly isChecked?: boolean;
  /** Shown below it. */
  readonly entries?: readonly MenuEntry[];
  readonly id: number;
};

export type FolderEntry = {
  readonly name: string;
  readonly isFolder: boolean;
  readonly sizeBytes: number;
  readonly changedAtMs: number;
};

export type FolderContent = {
  readonly path: string;
  /** "" at the top. */
  readonly parent: string;
  readonly canWrite: boolean;
  readonly entries: readonly FolderEntry[];
};

/** The chosen button or entry, or the chosen paths; no paths when the user has changed his mind. */
export type DialogAnswer = number | readonly string[];

/** Only the page of an open dialog is answered on these channels. */
export const dialogChannels = {
  /** () => DialogQuestion */
  question: "systemDialog:question",
  /** (heightPixels) => void: the content has its size and may be seen. */
  ready: "systemDialog:ready",
  /** (path) => FolderContent */
  list: "systemDialog:list",
  /** (path) => boolean: also what no folder shows */
  isThere: "systemDialog:isThere",
  /** (folder, name) => path */
  createFolder: "systemDialog:createFolder",
  /** (DialogAnswer) => void */
  answer: "systemDialog:answer",
  /** (DialogAnswer) => void: given to the next dialog in place of the user, in runs whose pages can be debugged. */
  prepare: "systemDialog:prepare",
} as const;
