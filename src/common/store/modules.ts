import { account } from "@/common/store/modules/account";
import { advert } from "@/common/store/modules/advert";
import { aliasName } from "@/common/store/modules/aliasName";
import { announce } from "@/common/store/modules/announce";
import { config } from "@/common/store/modules/config";
import { contact } from "@/common/store/modules/contact";
import { debug } from "@/common/store/modules/debug";
import { doc } from "@/common/store/modules/doc";
import { drag } from "@/common/store/modules/drag";
import { file } from "@/common/store/modules/file";
import { folder } from "@/common/store/modules/folder";
import { form } from "@/common/store/modules/form";
import { status } from "@/common/store/modules/status";
import { defineModule, type MutationOf, type PayloadOf } from "@/common/store/Store";

/** What windows share: the shell has the master copy. */
export const sharedModules = { account, advert, announce, config, contact, drag, file, form, status };
export type SharedModules = typeof sharedModules;

/** What a page holds: the shared modules and its own. */
export const pageModules = {
  ...sharedModules,
  aliasName,
  debug,
  doc,
  folder,
  /** Nothing needs it yet: what the preview window shows lies in `file`, which the others can reach. */
  preview: defineModule({ state: () => ({}), mutations: {} }),
};
export type PageModules = typeof pageModules;

/** A mutation's name with what fits it, for calls that bring one from another process. */
export type PageCommit = {
  [Name in MutationOf<PageModules>]: [name: Name, ...payload: PayloadOf<PageModules, Name>];
}[MutationOf<PageModules>];

export const storeChannel = {
  connect: "statesync-mutations-connect",
  mutationToShell: "statesync-mutations-notify-main",
  actionToShell: "statesync-actions-notify-main",
  mutationToPages: "statesync-mutations-notify-renderers",
} as const;
