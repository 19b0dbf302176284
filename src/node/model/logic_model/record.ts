import { bigIntSafeJsonParse, bigIntSafeJsonStringify, parseWithTextIds } from "@/common/bigIntSafeJson";

/** How one field of a server record is held and travels. Without `send` or `read` the value passes as it is. */
type Field<Value> = {
  initial(this: void): Value;
  /** `undefined` leaves the key out of the request. */
  send?(this: void, value: Value): unknown;
  read?(this: void, value: unknown): Value;
};

// Kinds of fields. Each record is a table of them, named as the server names them.

export const text = (): Field<string> => ({ initial: () => "" });
export const int32 = (initial = 0): Field<number> => ({ initial: () => initial });
export const boolean = (initial = false): Field<boolean> => ({ initial: () => initial });
export const enumeration = (initial: number): Field<number> => ({ initial: () => initial });

/** An id, or another integer that may pass 2^53: decimal text here, bare digits on the way. */
export const int64 = (): Field<string> => ({
  initial: () => "",
  send: (value) => (value ? BigInt(value) : undefined),
  read: String,
});

export const numbers = (): Field<readonly number[]> => ({ initial: () => [] });

/** Ids or other texts: sent as given, always texts when read, so that they compare with the ids of other records. */
export const texts = (): Field<readonly string[]> => ({ initial: () => [], read: (values) => (values as unknown[]).map(String) });

export const nested = <Nested extends Sendable>(type: RecordType<Nested>): Field<Nested> => ({
  initial: () => new type(),
  send: (value) => value?.convertToBigIntSafeJsonObject(),
  read: (value) => type.createFromBigIntSafeJsonObject(value),
});

/** A function in place of the type lets a record hold others of its own kind. */
export const listOf = <Nested extends Sendable>(type: RecordType<Nested> | (() => RecordType<Nested>)): Field<Nested[]> => ({
  initial: () => [],
  send: (values) => values.map((value) => value.convertToBigIntSafeJsonObject()),
  read: (values) => {
    const known = "createFromBigIntSafeJsonObject" in type ? type : type();
    return (values as unknown[]).map((value) => known.createFromBigIntSafeJsonObject(value));
  },
});

/** Stays undefined when a reply has no such key, for callers who would else take a default for the server's word. */
export const optional = <Value>({ send, read }: Field<Value>): Field<Value | undefined> => ({
  initial: () => undefined,
  send: (value) => (value === undefined || !send ? value : send(value)),
  read,
});

/** A part that only passes through. Its long integers are decimal text, since it may go on to pages. */
export const anything = (): Field<unknown> => ({ initial: () => undefined, read: withTextIds });

function withTextIds(value: unknown): unknown {
  if (typeof value === "bigint") return String(value);
  if (Array.isArray(value)) return value.map(withTextIds);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, withTextIds(part)]));
}

export interface Sendable {
  /** The plain object that the client encodes as a form: 64-bit fields are BigInts, and left out while empty. */
  convertToBigIntSafeJsonObject(): Record<string, unknown>;
}

/** `class Name extends defineRecord({…}) {}` gives a record its name and its type. */
export interface RecordType<Instance> {
  /** Missing fields take their defaults; names that the record does not know are dropped. */
  new (values?: Partial<Omit<Instance, keyof Sendable>>): Instance;
  /** Reads a part of a reply: an absent or null key leaves the default. */
  createFromBigIntSafeJsonObject(source: unknown): Instance;
  /** The JSON text of one record or of a list, with every digit of its ids. */
  bigIntSafeJsonStringify(records: Sendable | readonly Sendable[]): string;
  bigIntSafeJsonParse(this: void, json: string): unknown;
  /** Reads the text of a reply, for the client. */
  restTransformResponse(this: void, json: string): unknown;
}

type Fields = Readonly<Record<string, Field<unknown>>>;
type Values<Table extends Fields> = { [Name in keyof Table]: ReturnType<Table[Name]["initial"]> };

type Options = {
  /** Keeps what a reply has beyond the table, and sends it back. */
  readonly keepsUnknown?: boolean;
};

export function defineRecord<Table extends Fields>(
  table: Table,
  { keepsUnknown = false }: Options = {},
): RecordType<Values<Table> & Sendable> {
  const fields = Object.entries<Field<unknown>>(table);

  /** What `source` has beyond the table, when this record keeps it. */
  const copyUnknown = (source: Record<string, unknown>, target: Record<string, unknown>): void => {
    if (!keepsUnknown) return;
    for (const [name, value] of Object.entries(source)) if (!Object.hasOwn(table, name)) target[name] = withTextIds(value);
  };

  class ServerRecord implements Sendable {
    static readonly bigIntSafeJsonParse = bigIntSafeJsonParse;
    static readonly restTransformResponse = parseWithTextIds;

    static bigIntSafeJsonStringify(records: Sendable | readonly Sendable[]): string {
      const sent = "map" in records ? records.map((record) => record.convertToBigIntSafeJsonObject()) : undefined;
      return bigIntSafeJsonStringify(sent ?? (records as Sendable).convertToBigIntSafeJsonObject());
    }

    static createFromBigIntSafeJsonObject(source: Record<string, unknown>): ServerRecord {
      if (typeof source !== "object") throw new TypeError(`a record was expected, not a ${typeof source}`);
      const record = new this();
      const own = record as unknown as Record<string, unknown>;
      for (const [name, field] of fields) {
        const value = source[name];
        if (value !== undefined && value !== null) own[name] = field.read ? field.read(value) : value;
      }
      copyUnknown(source, own);
      return record;
    }

    constructor(values: Record<string, unknown> = {}) {
      const own = this as unknown as Record<string, unknown>;
      for (const [name, field] of fields) own[name] = values[name] === undefined ? field.initial() : values[name];
      copyUnknown(values, own);
    }

    convertToBigIntSafeJsonObject(): Record<string, unknown> {
      const own = this as unknown as Record<string, unknown>;
      const sent: Record<string, unknown> = {};
      for (const [name, field] of fields) {
        const value = field.send ? field.send(own[name]) : own[name];
        if (value !== undefined) sent[name] = value;
      }
      copyUnknown(own, sent);
      return sent;
    }
  }
  return ServerRecord as unknown as RecordType<Values<Table> & Sendable>;
}
