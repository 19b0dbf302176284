export { openConnection, type Connection, type ConnectionSettings } from "./Connection";
export { declareEntity, type EntityClass } from "./entity";
export type { MapperEvents } from "./MapperEvents";
export { addColumnMigration, type Migration } from "./migrations";
export type { Repository, Selection } from "./Repository";
