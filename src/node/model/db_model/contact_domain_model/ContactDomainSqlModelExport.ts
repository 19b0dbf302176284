/*
 * Gathers the entity classes of the contact store and the column migrations for three of them.
 * Loading it also declares the entities to the mapper, as each class's file does that at its top
 * level.
 */
import { addColumnMigration, type EntityClass, type Migration } from "@quorvane/mapper_sqlcipher_driver";
import { ContactDepartment } from "@/node/model/db_model/contact_domain_model/ContactDepartment";
import { ContactUser } from "@/node/model/db_model/contact_domain_model/ContactUser";
import { ContactUserToDepartment } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartment";
import { ContactVersion } from "@/node/model/db_model/contact_domain_model/ContactVersion";

/**
 * ContactVersion is in this list alone, so a column added to it reaches no older file through the
 * migrations below.
 */
export const ClassList: readonly EntityClass[] = [ContactDepartment, ContactUser, ContactUserToDepartment, ContactVersion];

/** Each gives an older file the columns that its table has got since. */
export const MigrationClassList: readonly Migration[] = [
  addColumnMigration("ContactDepartment_SimpleAddColumnMigration1551352115000", ContactDepartment),
  addColumnMigration("ContactUser_SimpleAddColumnMigration1551352115000", ContactUser),
  addColumnMigration("ContactUserToDepartment_SimpleAddColumnMigration1551352115000", ContactUserToDepartment),
];
