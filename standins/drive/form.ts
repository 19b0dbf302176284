import { parse, parseNumberAndBigInt } from "lossless-json";
import { Refusal } from "../company/company";

type Values = {
  text: string;
  number: number;
  /** 64 bits; left out of the form while empty. */
  id: bigint;
  flag: boolean;
  /** One pair an element. */
  list: readonly string[];
  /** A nested record, as JSON with every digit of its ids. */
  record: unknown;
};

/** The fields that a request's record has, by kind. */
export type FieldTable = Readonly<Record<string, keyof Values>>;

/** A list is there even when the form has none of its pairs. */
export type Fields<T extends FieldTable> = {
  readonly [K in keyof T]: T[K] extends "list" ? Values["list"] : Values[T[K]] | undefined;
};

export const notUnderstood = -1;

const refuse = (why: string): never => {
  throw new Refusal(notUnderstood, why);
};

/** The pairs of a form, decoded. Refuses every other way of writing than the client's own: "%20" for a blank, never "+". */
export function readPairs(body: string): Array<readonly [string, string]> {
  return body
    .split("&")
    .filter((pair) => pair !== "") // an empty list leaves its "&"
    .map((pair) => {
      const [name, encoded] = [pair.slice(0, pair.indexOf("=")), pair.slice(pair.indexOf("=") + 1)];
      if (name === "") refuse(`"${pair}" is not a pair`);
      let value: string;
      try {
        value = decodeURIComponent(encoded);
      } catch {
        return refuse(`"${name}" is not URI-encoded text`);
      }
      if (encodeURIComponent(value) !== encoded) refuse(`"${name}" is not encoded as URI component`);
      return [name, value];
    });
}

const readers: { readonly [Kind in Exclude<keyof Values, "list">]: (text: string) => Values[Kind] | undefined } = {
  text: (text) => text,
  number: (text) => (/^-?\d+$/.test(text) ? Number(text) : undefined),
  id: (text) => (/^-?\d+$/.test(text) ? BigInt(text) : undefined),
  flag: (text) => (text === "true" ? true : text === "false" ? false : undefined),
  record: (text) => {
    try {
      return parse(text, null, parseNumberAndBigInt);
    } catch {
      return undefined;
    }
  },
};

export function readFields<T extends FieldTable>(pairs: ReadonlyArray<readonly [string, string]>, table: T): Fields<T> {
  const fields: Record<string, unknown> = {};
  for (const [name, kind] of Object.entries(table)) if (kind === "list") fields[name] = [];
  for (const [name, text] of pairs) {
    const kind = Object.hasOwn(table, name) ? table[name] : undefined;
    if (!kind) return refuse(`unknown field "${name}"`);
    if (kind === "list") {
      (fields[name] as string[]).push(text);
      continue;
    }
    if (name in fields) refuse(`"${name}" comes twice`);
    fields[name] = readers[kind](text) ?? refuse(`"${name}" is no ${kind}: "${text}"`);
  }
  return fields as Fields<T>;
}
