import { parse, parseNumberAndBigInt } from "lossless-json";
import { Refusal } from "../company/refusal";

type Values = {
  text: string;
  number: number;
  /** 64 bits; left out while empty. */
  id: bigint;
  flag: boolean;
  /** In a form one pair an element. */
  list: readonly string[];
};

/** A nested record, or a list of them, is given by its own table. In a form it is JSON with every digit of its ids. */
type Kind = keyof Values | FieldTable | readonly [FieldTable];

/** The fields that a request's record has, by kind. */
export type FieldTable = { readonly [name: string]: Kind };

type ValueOf<K> = K extends keyof Values
  ? Values[K]
  : K extends readonly [infer T extends FieldTable]
    ? ReadonlyArray<Fields<T>>
    : K extends FieldTable
      ? Fields<K>
      : never;

/** Lists are there even when nothing came for them. */
export type Fields<T extends FieldTable> = {
  readonly [K in keyof T]: T[K] extends "list" | readonly unknown[] ? ValueOf<T[K]> : ValueOf<T[K]> | undefined;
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

const isWhole = (value: string): boolean => /^-?\d+$/.test(value);

const formReaders: { readonly [K in Exclude<keyof Values, "list">]: (text: string) => Values[K] | undefined } = {
  text: (text) => text,
  number: (text) => (isWhole(text) ? Number(text) : undefined),
  id: (text) => (isWhole(text) ? BigInt(text) : undefined),
  flag: (text) => (text === "true" ? true : text === "false" ? false : undefined),
};

const kindOf = (table: FieldTable, name: string): Kind =>
  Object.hasOwn(table, name) ? (table[name] as Kind) : refuse(`unknown field "${name}"`);

const emptyLists = (table: FieldTable): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(table).flatMap(([name, kind]) => (kind === "list" || Array.isArray(kind) ? [[name, []]] : [])),
  );

export function readFields<T extends FieldTable>(pairs: ReadonlyArray<readonly [string, string]>, table: T): Fields<T> {
  const fields = emptyLists(table);
  const seen = new Set<string>();
  for (const [name, text] of pairs) {
    const kind = kindOf(table, name);
    if (kind === "list") {
      (fields[name] as string[]).push(text);
      continue;
    }
    if (seen.has(name)) refuse(`"${name}" comes twice`);
    seen.add(name);
    if (typeof kind === "string") fields[name] = formReaders[kind](text) ?? refuse(`"${name}" is no ${kind}: "${text}"`);
    else fields[name] = readNested(parseJson(name, text), kind, name);
  }
  return fields as Fields<T>;
}

function parseJson(name: string, text: string): unknown {
  try {
    return parse(text, null, parseNumberAndBigInt); // every whole number as BigInt
  } catch {
    return refuse(`"${name}" is no JSON: "${text}"`);
  }
}

/** Parsed JSON of a nested record. */
export function readRecord<T extends FieldTable>(value: unknown, table: T, at: string): Fields<T> {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return refuse(`"${at}" is no record`);
  const fields = emptyLists(table);
  for (const [name, part] of Object.entries(value)) fields[name] = readNested(part, kindOf(table, name), `${at}.${name}`);
  return fields as Fields<T>;
}

function readNested(value: unknown, kind: Kind, at: string): unknown {
  if (typeof kind === "object" && !Array.isArray(kind)) return readRecord(value, kind as FieldTable, at);
  if (typeof kind === "object" || kind === "list") {
    if (!Array.isArray(value)) return refuse(`"${at}" is no list`);
    const read = (element: unknown): unknown =>
      kind === "list" ? String(element) : readRecord(element, (kind as readonly [FieldTable])[0], at);
    return value.map(read);
  }
  if (kind === "text" && typeof value === "string") return value;
  if (kind === "flag" && typeof value === "boolean") return value;
  if (kind === "id" && typeof value === "bigint") return value;
  if (kind === "number" && typeof value === "bigint") return Number(value);
  return refuse(`"${at}" is no ${kind as string}: ${String(value)}`);
}
