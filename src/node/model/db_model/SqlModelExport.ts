import { addColumnMigration, declareEntity, type EntityClass, type Migration } from "@quorvane/mapper_sqlcipher_driver";
import { userTables } from "@/node/model/db_model/user_domain_model/tables";

for (const { name, fields, key } of userTables) declareEntity(fields, name, { [key]: { type: "integer", key: "increment" } });

/** The tables of the per-account store, for the mapper. */
export const ClassList: readonly EntityClass[] = userTables.map(({ fields }) => fields);

/** Each gives an older file the columns that its table has got since. */
export const MigrationClassList: readonly Migration[] = userTables.map(({ name, fields }) =>
  addColumnMigration(`${name}_SimpleAddColumnMigration1551352115000`, fields),
);
