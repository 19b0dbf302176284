import type { MainServiceCalls } from "@/common/contract/mainService";
import type { InvokeRequest } from "@/common/ipc/MsgType";
import { createHalyxCalls } from "@/main/calls/halyxCalls";
import { createSessionCalls } from "@/main/calls/sessionCalls";
import { createSystemCalls } from "@/main/calls/systemCalls";
import { createWindowCalls } from "@/main/calls/windowCalls";
import type { Shell } from "@/main/shell/index";

/** What the shell does for the local service. Its own keys are all that can be called. */
export const createMainService = (shell: Shell): MainServiceCalls => ({
  ...createSessionCalls(shell),
  ...createHalyxCalls(shell),
  ...createWindowCalls(shell),
  ...createSystemCalls(shell),
});

/** Runs the function that the local service names. */
export function callMainService(calls: MainServiceCalls, { method, params = [] }: InvokeRequest): unknown {
  if (!Object.hasOwn(calls, method)) throw new Error(`the shell has no function "${method}"`);
  const call = calls[method as keyof MainServiceCalls] as (...args: readonly unknown[]) => unknown;
  return call(...params);
}

type BareCalls = {
  readonly [Name in keyof MainServiceCalls as Name extends `mainService.${infer Bare}` ? Bare : never]: MainServiceCalls[Name];
};

/** The same functions by their bare names, as pages know them; which of them a page may call is said elsewhere. */
export const bareNames = (calls: MainServiceCalls): BareCalls =>
  Object.fromEntries(Object.entries(calls).map(([name, call]) => [name.replace("mainService.", ""), call])) as BareCalls;
