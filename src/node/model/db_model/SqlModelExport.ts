import {
  addColumnMigration,
  declareEntity,
  type Column,
  type EntityClass,
  type Migration,
} from "@quorvane/mapper_sqlcipher_driver";
import type { SqlValue } from "@quorvane/nm-db";
import { typeOf } from "@/node/model/db_model/user_domain_model/RowTable";
import { userTables } from "@/node/model/db_model/user_domain_model/tables";

const columnOf = (initial: SqlValue): Column => ({
  type: typeOf(initial),
  isNullable: false,
  default: typeof initial === "string" ? initial : Number(initial),
});

for (const { name, fields, key, defaults } of userTables) {
  const columns = defaults.map(([column, initial]) => [column, columnOf(initial)] as const);
  declareEntity(fields, name, { [key]: { type: "integer", key: "increment" }, ...Object.fromEntries(columns) });
}

/** The tables of the per-account store, for the mapper. */
export const ClassList: readonly EntityClass[] = userTables.map(({ fields }) => fields);

/** Each gives an older file the columns that its table has got since. */
export const MigrationClassList: readonly Migration[] = userTables.map(({ name, fields }) =>
  addColumnMigration(`${name}_SimpleAddColumnMigration1551352115000`, fields),
);
