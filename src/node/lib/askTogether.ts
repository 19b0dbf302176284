import { AsyncResource } from "node:async_hooks";
import { setImmediate } from "node:timers/promises";

/**
 * Asks all questions of one moment at once: a hundred files that are seen to side by side then cost one way to the store or the disk.
 * `answerAll` gives an answer for each, in their order. Whatever was done before a question was asked shows in its answer.
 */
export function askTogether<Question, Answer>(
  answerAll: (questions: readonly Question[]) => Promise<readonly Answer[]>,
): (question: Question) => Promise<Answer> {
  // Whoever comes first may be in a transaction, which is not that of the others.
  const ownContext = new AsyncResource("askTogether");
  let waiting: Question[] = [];
  let answers: Promise<readonly Answer[]> | undefined;
  const ask = async (): Promise<readonly Answer[]> => {
    await setImmediate();
    const questions = waiting;
    [waiting, answers] = [[], undefined];
    return answerAll(questions);
  };
  return async (question) => {
    const at = waiting.push(question) - 1;
    answers ??= ownContext.runInAsyncScope(ask);
    return (await answers)[at]!;
  };
}
