import type { RetrySettings } from "@/common/invoke/retry";

/** How a function is called, whoever calls it. */
export type CallSettings = RetrySettings & {
  /** Ends the waiting calls of the same function that set it too. */
  readonly cancelPrevious?: boolean;
  /** Goes on when the page changes its route. */
  readonly forbidCancel?: boolean;
};

export type CallRules = CallSettings & {
  /** Places of the arguments that are neither logged nor reported, from 0 on. Fields of records go by their names. */
  readonly secret?: readonly number[];
  /** Answers rows, or a record with rows as its `fileList`: they travel packed. */
  readonly hasRows?: boolean;
  /** The member takes it for done: the program's end waits for it, a moment at most. */
  readonly isAwaitedAtEnd?: boolean;
  /** Done twice it makes two: it is not sent again when nobody can say how far the first time has come. */
  readonly isOnce?: boolean;
  /** Of a deletion: sent again, it may find nothing any more. Then it was done, and this is its answer. */
  readonly gone?: { readonly codes: readonly number[]; readonly answer: unknown };
};

/** For what belongs to the window, and for what the member has begun: leaving the place on view must not lose the answer. */
export const lasting: CallRules = { forbidCancel: true };

/** A small change on the server that the member has just made. */
export const change: CallRules = { ...lasting, isAwaitedAtEnd: true };

/** For what takes something away on the server, which afterwards refuses it with one of the codes. */
export const removal = (answer: unknown, ...codes: readonly number[]): CallRules => ({ ...change, gone: { codes, answer } });

/** For what makes something new each time. */
export const making: CallRules = { ...lasting, isOnce: true };

/** An attempt that hangs is given up early and made again. */
export const impatient: CallRules = { timeout: 15_000, retry: 4, retryDelay: 200 };

/** For lists of files. */
export const listing: CallRules = { hasRows: true };

/** A function of the local service. A type that is no function makes it a field of the service, which callers read. */
export class Call<Type> {
  declare readonly type: Type;

  constructor(readonly rules: CallRules = {}) {}
}
