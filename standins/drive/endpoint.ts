import type { Member } from "../company/company";
import type { Fields, FieldTable } from "./form";
import type { Session } from "./sessions";

export type Reply = { readonly body: object; readonly cookies?: Readonly<Record<string, string>> };

/** One cgi. A form with a field outside `fields` is refused before `answer` sees it. */
export type Endpoint = {
  readonly fields: FieldTable;
  readonly needsSession: boolean;
  readonly answer: (fields: Fields<FieldTable>, session: Session | undefined) => Reply;
};

/** For members who are signed in: all but the sign-in itself. */
export function memberEndpoint<T extends FieldTable>(fields: T, answer: (fields: Fields<T>, member: Member) => object): Endpoint {
  return {
    fields,
    needsSession: true,
    answer: (given, session) => ({ body: answer(given as Fields<T>, (session as Session).member) }),
  };
}

export function openEndpoint<T extends FieldTable>(
  fields: T,
  answer: (fields: Fields<T>, session: Session | undefined) => Reply,
): Endpoint {
  return { fields, needsSession: false, answer: answer as Endpoint["answer"] };
}
