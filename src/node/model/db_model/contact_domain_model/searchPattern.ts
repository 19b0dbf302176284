/** Departments that the server has removed stay as rows with this mark; no query gives them. */
export const isKept = "is_delete IS NOT 1";

/**
 * For LIKE with "/" as its escape character. The key may come from `sqliteEscape`, which doubles single quotes as an SQL text
 * needs it; a bound pattern has them once.
 */
export const searchPattern = (key: string): string => `%${key.replaceAll("''", "'")}%`;
