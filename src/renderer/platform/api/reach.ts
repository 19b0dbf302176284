import type { Calls, Invoke } from "@/common/contract/calls";
import { moniter } from "@/renderer/platform/moniter";

/** Hears the stored answer first, marked local, then the server's. A cancelled call answers nothing. */
export type OnAnswer<Answer> = (answer: Answer | undefined, isLocal?: true) => void | Promise<void>;

export type AnswerOf<M extends keyof Calls> = Awaited<ReturnType<Calls[M]>>;

/** A call whose arguments pages give as they are. */
export const pass =
  <M extends keyof Calls>(invoke: Invoke, method: M) =>
  (...args: Parameters<Calls[M]>): Promise<AnswerOf<M> | undefined> =>
    invoke(method, ...args);

/** A record with the arguments by the names given, in their order. Too many or too few names fit nothing. */
type Named<Names extends readonly string[], Args extends readonly unknown[]> = Names extends readonly [
  infer Name extends string,
  ...infer MoreNames extends readonly string[],
]
  ? Args extends readonly []
    ? never
    : Args extends readonly [infer Value, ...infer MoreArgs]
      ? { readonly [Key in Name]: Value } & Named<MoreNames, MoreArgs>
      : Args extends readonly [(infer Value)?, ...infer MoreArgs]
        ? { readonly [Key in Name]?: Value } & Named<MoreNames, MoreArgs>
        : never
  : Args extends readonly [unknown, ...unknown[]]
    ? never
    : unknown;

/** A call whose arguments pages name instead of counting them. */
export const pick =
  <M extends keyof Calls, const Names extends readonly string[]>(invoke: Invoke, method: M, ...names: Names) =>
  (record: Named<Names, Parameters<Calls[M]>>): Promise<AnswerOf<M> | undefined> =>
    invoke(method, ...(names.map((name) => (record as Readonly<Record<string, unknown>>)[name]) as Parameters<Calls[M]>));

/** Asks for what is stored, then for the server's word, and completes with that. */
export async function invokeLocalThenRemote<Answer>(
  title: string,
  ask: (isLocal: boolean) => Promise<Answer | undefined>,
  onAnswer: OnAnswer<Answer>,
): Promise<Answer | undefined> {
  const timer = moniter.assertTime(`invoke ${title}`, "split");
  const stored = await ask(true);
  timer.time("local");
  void onAnswer(stored, true);
  const answer = await ask(false);
  timer.time("remote");
  timer.timeEnd();
  void onAnswer(answer);
  return answer;
}
