export { SQLiteConnection } from "./SQLiteConnection";
export { SQLiteHelper } from "./SQLiteHelper";
export { SQLiteOpenHelper } from "./SQLiteOpenHelper";
export type { SQLiteOptions } from "./SQLiteOptions";
export type { Params, Row, SqlValue } from "./statement";
