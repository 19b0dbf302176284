/** The last one is what SQLite makes of EDQUOT. */
const codes = new Set(["ENOSPC", "EDQUOT", "SQLITE_FULL", "SQLITE_IOERR_WRITE"]);

/** The disk, the member's share of it, or the store has no room for what was to be written. */
export const isDiskFull = (error: unknown): boolean => codes.has(String((error as NodeJS.ErrnoException).code));
