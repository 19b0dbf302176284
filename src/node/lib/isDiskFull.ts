const codes = new Set(["ENOSPC", "EDQUOT", "SQLITE_FULL"]);

/** The disk, the member's share of it, or the store has no room for what was to be written. */
export const isDiskFull = (error: unknown): boolean => codes.has(String((error as NodeJS.ErrnoException).code));
