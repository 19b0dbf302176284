/** How one field of a server record is held and travels. Without `send` or `read` the value passes as it is. */
type Field<Value> = {
  initial(): Value;
  /** `undefined` leaves the key out of the request. */
  send?(value: Value): unknown;
  read?(value: unknown): Value;
};

// Kinds of fields. Each record is a table of them, named as the server names them.

export const text = (): Field<string> => ({ initial: () => "" });
export const int32 = (): Field<number> => ({ initial: () => 0 });
export const boolean = (initial = false): Field<boolean> => ({ initial: () => initial });
export const enumeration = (initial: number): Field<number> => ({ initial: () => initial });

/** An id, or another integer that may pass 2^53: decimal text here, bare digits on the way. */
export const int64 = (): Field<string> => ({
  initial: () => "",
  send: (value) => (value ? BigInt(value) : undefined),
  read: String,
});

export const nested = <Nested extends Sendable>(type: RecordType<Nested>): Field<Nested> => ({
  initial: () => new type(),
  send: (value) => value?.convertToBigIntSafeJsonObject(),
  read: (value) => type.createFromBigIntSafeJsonObject(value),
});

export const listOf = <Nested extends Sendable>(type: RecordType<Nested>): Field<Nested[]> => ({
  initial: () => [],
  send: (values) => values.map((value) => value.convertToBigIntSafeJsonObject()),
  read: (values) => (values as unknown[]).map((value) => type.createFromBigIntSafeJsonObject(value)),
});

export interface Sendable {
  /** The plain object that the client encodes as a form: 64-bit fields are BigInts, and left out while empty. */
  convertToBigIntSafeJsonObject(): Record<string, unknown>;
}

export interface RecordType<Instance> {
  /** Missing fields take their defaults; names that the record does not know are dropped. */
  new (values?: Partial<Omit<Instance, keyof Sendable>>): Instance;
  /** Reads a part of a reply: an absent or null key leaves the default. */
  createFromBigIntSafeJsonObject(source: unknown): Instance;
}

type Fields = Readonly<Record<string, Field<unknown>>>;
type Values<Table extends Fields> = { [Name in keyof Table]: ReturnType<Table[Name]["initial"]> };

export function defineRecord<Table extends Fields>(table: Table): RecordType<Values<Table> & Sendable> {
  const fields = Object.entries<Field<unknown>>(table);

  class ServerRecord implements Sendable {
    static createFromBigIntSafeJsonObject(source: Record<string, unknown>): ServerRecord {
      const values: Record<string, unknown> = {};
      for (const [name, field] of fields) {
        const value = source[name];
        if (value !== undefined && value !== null) values[name] = field.read ? field.read(value) : value;
      }
      return new ServerRecord(values);
    }

    constructor(values: Record<string, unknown> = {}) {
      const own = this as unknown as Record<string, unknown>;
      for (const [name, field] of fields) own[name] = values[name] === undefined ? field.initial() : values[name];
    }

    convertToBigIntSafeJsonObject(): Record<string, unknown> {
      const own = this as unknown as Record<string, unknown>;
      const sent: Record<string, unknown> = {};
      for (const [name, field] of fields) {
        const value = field.send ? field.send(own[name]) : own[name];
        if (value !== undefined) sent[name] = value;
      }
      return sent;
    }
  }
  return ServerRecord as unknown as RecordType<Values<Table> & Sendable>;
}
