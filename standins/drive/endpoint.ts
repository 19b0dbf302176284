import { Refusal, type Member } from "../company/company";
import type { Language } from "../languages";
import { notUnderstood, type Fields, type FieldTable } from "./form";
import type { Session } from "./sessions";

/** `body`: an object for JSON, a `Buffer` for what is none, or a promise of either. */
export type Reply = { readonly body: object | Promise<object>; readonly cookies?: Readonly<Record<string, string>> };

/** One cgi. A form with a field outside `fields` is refused before `answer` sees it. */
export type Endpoint = {
  readonly fields: FieldTable;
  readonly needsSession: boolean;
  readonly answer: (fields: Fields<FieldTable>, session: Session | undefined, language: Language) => Reply;
};

/** By group and name: "disk/home". */
export type Endpoints = Readonly<Record<string, Endpoint>>;

/** For members who are signed in: all but the sign-in itself. Nobody acts for somebody else. */
export function memberEndpoint<T extends FieldTable>(
  fields: T,
  answer: (fields: Fields<T>, member: Member, language: Language) => object,
): Endpoint {
  return {
    fields,
    needsSession: true,
    answer: (given, session, language) => {
      const { member } = session as Session;
      if (given["vid"] !== undefined && given["vid"] !== member.vid)
        throw new Refusal(notUnderstood, "acting for another member");
      return { body: answer(given as Fields<T>, member, language) };
    },
  };
}

export function openEndpoint<T extends FieldTable>(
  fields: T,
  answer: (fields: Fields<T>, session: Session | undefined) => Reply,
): Endpoint {
  return { fields, needsSession: false, answer: answer as Endpoint["answer"] };
}

/** Answers with what the table has for the request's `func`. */
export function byFunc(func: number | undefined, answers: Readonly<Record<number, () => object>>): object {
  const answer = func === undefined ? undefined : answers[func];
  if (!answer) throw new Refusal(notUnderstood, `unknown func ${func}`);
  return answer();
}

/** The empty reply to a request that is made for its effect. */
export const done = (_effect: void): object => ({});
