import { loginAccountCallable, type LoginAccountCalls } from "@/common/contract/account";
import { accountServiceCallable, type AccountServiceCalls } from "@/common/contract/accountServices";
import { configManagerCallable, type ConfigManagerCalls } from "@/common/contract/configManager";
import { corpManagerCallable, type CorpManagerCalls } from "@/common/contract/corpManager";
import { fileAuthManagerCallable, type FileAuthManagerCalls } from "@/common/contract/fileAuthManager";
import { lifeCyclerCallable, type LifeCyclerCalls } from "@/common/contract/lifeCycler";
import { loginManagerCallable, type LoginManagerCalls } from "@/common/contract/loginManager";
import {
  recentFileManagerCallable,
  starFileListFetcherCallable,
  type RecentFileManagerCalls,
  type StarFileListFetcherCalls,
} from "@/common/contract/ownLists";
import { partyManagerCallable, type PartyManagerCalls } from "@/common/contract/partyManager";
import { performanceDumperCallable, type PerformanceDumperCalls } from "@/common/contract/performanceDumper";
import { nimbraPipeIpcCallable, type NimbraPipeIpcCalls } from "@/common/contract/nimbraPipeIpc";
import { reportCallable, type ReportCalls } from "@/common/contract/reports";
import { restManagerCallable, type RestManagerCalls } from "@/common/contract/restManager";
import { roomManagerCallable, type RoomManagerCalls } from "@/common/contract/roomManager";
import { shareManagerCallable, type ShareManagerCalls } from "@/common/contract/shareManager";
import { shortcutManagerCallable, type ShortcutManagerCalls } from "@/common/contract/shortcutManager";
import { statusManagerCallable, type StatusManagerCalls } from "@/common/contract/statusManager";
import { userSettingManagerCallable, type UserSettingManagerCalls } from "@/common/contract/userSettingManager";
import { windowManagerCallable, type WindowManagerCalls } from "@/common/contract/windowManager";

/** Every function of the local service that a page or the shell may call, by "<service>.<function>". */
export type Calls = LoginAccountCalls &
  LoginManagerCalls &
  CorpManagerCalls &
  AccountServiceCalls &
  UserSettingManagerCalls &
  ConfigManagerCalls &
  WindowManagerCalls &
  RoomManagerCalls &
  FileAuthManagerCalls &
  ShareManagerCalls &
  RecentFileManagerCalls &
  StarFileListFetcherCalls &
  PartyManagerCalls &
  RestManagerCalls &
  ReportCalls &
  LifeCyclerCalls &
  NimbraPipeIpcCalls &
  StatusManagerCalls &
  ShortcutManagerCalls &
  PerformanceDumperCalls;

/** What a service must offer: its own part of the call table. */
export type ServiceOf<Name extends string> = {
  [M in keyof Calls as M extends `${Name}.${infer Member}` ? Member : never]: Calls[M];
};

export type ServiceName = keyof Calls extends `${infer Name}.${string}` ? Name : never;

/** `undefined` is a real answer: a change of route cancels waiting calls. */
export type Invoke = <M extends keyof Calls>(
  method: M,
  ...args: Parameters<Calls[M]>
) => Promise<Awaited<ReturnType<Calls[M]>> | undefined>;

/** The invoke route answers only own keys of this record, so private fields and inherited names are never reached. */
export const callable: Readonly<Record<keyof Calls, true>> = {
  ...loginAccountCallable,
  ...loginManagerCallable,
  ...corpManagerCallable,
  ...accountServiceCallable,
  ...userSettingManagerCallable,
  ...configManagerCallable,
  ...windowManagerCallable,
  ...roomManagerCallable,
  ...fileAuthManagerCallable,
  ...shareManagerCallable,
  ...recentFileManagerCallable,
  ...starFileListFetcherCallable,
  ...partyManagerCallable,
  ...restManagerCallable,
  ...reportCallable,
  ...lifeCyclerCallable,
  ...nimbraPipeIpcCallable,
  ...statusManagerCallable,
  ...shortcutManagerCallable,
  ...performanceDumperCallable,
};
