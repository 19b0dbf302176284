import {
  addColumnMigration,
  declareEntity,
  type Column,
  type EntityClass,
  type Migration,
} from "@quorvane/mapper_sqlcipher_driver";
import { CorpItemLocalFields } from "@/node/model/db_model/user_domain_model/CorpItem";
import { FileItemLocalFields } from "@/node/model/db_model/user_domain_model/FileItem";
import { RecentFileItem } from "@/node/model/db_model/user_domain_model/RecentFileItem";
import { RoomItemLocalFields } from "@/node/model/db_model/user_domain_model/RoomItem";

const tables: ReadonlyArray<readonly [name: string, rowClass: EntityClass]> = [
  ["File", FileItemLocalFields],
  ["Room", RoomItemLocalFields],
  ["Corp", CorpItemLocalFields],
  ["RecentFileItem", RecentFileItem],
];

const types = { string: "text", number: "integer", boolean: "boolean" } as const;

/** A field's default gives the column's type; the one without a default is the key. */
function columnOf(initial: string | number | boolean | undefined): Column {
  if (initial === undefined) return { type: "integer", key: "increment" };
  const type = types[typeof initial as keyof typeof types];
  return { type, isNullable: false, default: typeof initial === "string" ? initial : Number(initial) };
}

for (const [name, rowClass] of tables) {
  const fields = Object.entries(new rowClass()).map(([field, initial]) => [field, columnOf(initial)] as const);
  declareEntity(rowClass, name, Object.fromEntries(fields));
}

/** The tables of the per-account store, for the mapper. */
export const ClassList: readonly EntityClass[] = tables.map(([, rowClass]) => rowClass);

/** Each gives an older file the columns that its table has got since. */
export const MigrationClassList: readonly Migration[] = tables.map(([name, rowClass]) =>
  addColumnMigration(`${name}_SimpleAddColumnMigration1551352115000`, rowClass),
);
