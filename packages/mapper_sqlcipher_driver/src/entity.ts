/** How a column's values are kept in the file and given back. */
type ColumnType = "integer" | "real" | "text" | "boolean" | "datetime" | "list" | "json";

export type Column = {
  readonly type: ColumnType;
  /** Columns take NULL unless this is false. */
  readonly isNullable?: false;
  readonly default?: string | number | boolean;
  /** The record's key. "increment": the database gives it; "uuid": a random one, made when the record is added. */
  readonly key?: "increment" | "uuid" | "given";
  /** "version" counts how often the record was saved; "discriminator" holds the entity's name. */
  readonly role?: "version" | "discriminator";
};

type Index = {
  readonly columns: readonly string[];
  readonly isUnique?: true;
  /** The rows it covers, as SQL. */
  readonly where?: string;
};

export type EntityClass<Entity extends object = object> = new () => Entity;

export type Table<Entity extends object = object> = {
  readonly target: EntityClass<Entity>;
  readonly name: string;
  readonly columns: Readonly<Record<string, Column>>;
  readonly key: string;
  readonly indices: readonly Index[];
};

const tables = new Map<EntityClass, Table>();

const typesOfDefaults: Readonly<Record<string, ColumnType>> = { string: "text", number: "integer", boolean: "boolean" };

/**
 * Maps a class to a table with a column for each field, in their order. A field's default tells the column's type and default;
 * what it can't tell stands in `given`. The name is given apart from the class, since builds may rename classes.
 */
export function declareEntity<Entity extends object>(
  target: EntityClass<Entity>,
  name: string,
  given: { readonly [Name in keyof Entity & string]?: Column },
  indices: readonly Index[] = [],
): void {
  const columns: Record<string, Column> = {};
  for (const [field, initial] of Object.entries(new target())) {
    const type = typesOfDefaults[typeof initial];
    const column = (given as Readonly<Record<string, Column>>)[field] ?? (type && { type, isNullable: false, default: initial });
    if (!column) throw new Error(`${name}.${field} has neither a type nor a default`);
    columns[field] = column;
  }
  const key = Object.entries(columns).find(([, column]) => column.key)?.[0];
  if (!key) throw new Error(`${name} has no key column`);
  tables.set(target, { target, name, columns, key, indices });
}

export function tableOf<Entity extends object>(target: EntityClass<Entity>): Table<Entity> {
  const table = tables.get(target);
  if (!table) throw new Error(`${target.name} is not declared as an entity`);
  return table as Table<Entity>;
}

/** A name out of our own declarations, as it stands in a statement. */
export const quoted = (name: string): string => `"${name}"`;
