import type { ModuleTree } from "vuex";
import { account, type AccountState } from "@/common/store/modules/account";
import { config, type ConfigState } from "@/common/store/modules/config";
import { status, type StatusState } from "@/common/store/modules/status";

/** What the shell keeps for all windows. */
export type SharedState = { account: AccountState; config: ConfigState; status: StatusState };

/** The modules of which the shell has the master copy; only their mutations travel between processes. */
export const sharedModules = { account, config, status } satisfies ModuleTree<unknown>;

/** A change on its way between a page and the shell. */
export type StoreMessage = { readonly type: string; readonly payload?: unknown };

export const storeChannel = {
  connect: "statesync-mutations-connect",
  mutationToShell: "statesync-mutations-notify-main",
  actionToShell: "statesync-actions-notify-main",
  mutationToPages: "statesync-mutations-notify-renderers",
} as const;

const names = (kind: "mutations" | "actions"): ReadonlySet<string> =>
  new Set(Object.values(sharedModules as ModuleTree<unknown>).flatMap((module) => Object.keys(module[kind] ?? {})));

/** Names are global to the store. A copy that lacks one drops the message without a word. */
export const sharedMutations = names("mutations");
export const sharedActions = names("actions");
