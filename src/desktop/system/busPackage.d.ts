/** The little of the package "@homebridge/dbus-native" that we use; its own types leave most of it out. */
declare module "@homebridge/dbus-native" {
  import type { EventEmitter } from "node:events";

  export type Call = {
    readonly destination: string;
    readonly path: string;
    readonly interface: string;
    readonly member: string;
    readonly signature: string;
    readonly body: readonly unknown[];
  };

  export type MessageBus = {
    /** Emits "error" and "end". */
    readonly connection: EventEmitter & { end(): void };
    /** By the names that `mangle` makes, each with the values of its message. */
    readonly signals: EventEmitter;
    mangle(path: string, interfaceName: string, member: string): string;
    addMatch(rule: string): void;
    invoke(
      call: Call,
      answer?: (error: { readonly name?: string; readonly message: string } | null, value: unknown) => void,
    ): void;
  };

  /** What a program does that others call. */
  export type ServingBus = MessageBus & {
    requestName(name: string, flags: number, answer: () => void): void;
    setMethodCallHandler(path: string, interfaceName: string, member: string, handler: readonly [Function, string]): void;
    sendSignal(path: string, interfaceName: string, member: string, signature: string, body: readonly unknown[]): void;
  };

  /** Calls wait until it is connected. */
  export function createClient(options: { readonly busAddress: string }): ServingBus;
}
