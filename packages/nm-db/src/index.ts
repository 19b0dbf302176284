export { SQLiteHelper } from "./SQLiteHelper";
export { SQLiteOpenHelper } from "./SQLiteOpenHelper";
export type { SQLiteOptions } from "./SQLiteOptions";
