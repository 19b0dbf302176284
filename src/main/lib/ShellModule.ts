import type { Undo } from "@/common/cleanup";
import type { WindowRef } from "@/common/contract/pageBridge";
import type { shellModuleKinds, ShellModules } from "@/common/contract/shellModules";
import type { AppWindow } from "@/desktop/types";

type Kinds = typeof shellModuleKinds;
type Built<Key extends keyof Kinds> = {
  [Member in keyof Kinds[Key]]: Kinds[Key][Member] extends "missing" ? never : Member;
}[keyof Kinds[Key]];

/** Pages get a reference to the window that the shell answers. What ends with the page is undone by a function in its place. */
type OwnAnswer<Answer> = [Answer] extends [void] ? Answer | Undo : Answer extends WindowRef ? AppWindow : Answer;

/** The shell's own side of an entry that pages read by name: it may answer at once or later. */
export type ShellModule<Key extends keyof Kinds> = {
  readonly [Member in Built<Key> & keyof ShellModules[Key]]: ShellModules[Key][Member] extends (
    ...args: infer Args
  ) => Promise<infer Answer>
    ? (...args: Args) => OwnAnswer<Answer> | Promise<OwnAnswer<Answer>>
    : ShellModules[Key][Member];
};

/** All of them, whoever offers them. */
export type ShellModuleTable = { readonly [Key in keyof Kinds]: ShellModule<Key> };
