import type { Call, CallRules } from "@/common/contract/call";
import * as services from "@/common/contract/services";

type Table = typeof services;

export type ServiceName = keyof Table;

/** What a service must offer: its own part of the call table. */
export type ServiceOf<Name extends keyof Table> = {
  [Member in keyof Table[Name]]: Table[Name][Member] extends Call<infer Type> ? Type : never;
};

type AsCall<Type> = Type extends (...args: never[]) => unknown ? Type : () => Type;
type CallsOf<Name extends keyof Table> = {
  [Member in keyof Table[Name] as `${Name}.${Member & string}`]: AsCall<ServiceOf<Name>[Member]>;
};
type All<Union> = (Union extends unknown ? (one: Union) => void : never) extends (all: infer Merged) => void ? Merged : never;

/** Every function of the local service that a page or the shell may call, by "<service>.<function>". */
export type Calls = All<{ [Name in keyof Table]: CallsOf<Name> }[keyof Table]>;

/** `undefined` is a real answer: a change of route cancels waiting calls. */
export type Invoke = <M extends keyof Calls>(
  method: M,
  ...args: Parameters<Calls[M]>
) => Promise<Awaited<ReturnType<Calls[M]>> | undefined>;

/** The table by the names of `Calls`. What it does not name is never reached: private fields, inherited names. */
export const callTable: ReadonlyMap<string, CallRules> = new Map(
  Object.entries<Readonly<Record<string, Call<unknown>>>>(services).flatMap(([name, members]) =>
    Object.entries(members).map(([member, { rules }]) => [`${name}.${member}`, rules] as const),
  ),
);
