type SqlError = { readonly message?: string; readonly code?: string };

/** The file was a database and is damaged. */
export const isDamaged = ({ message = "", code = "" }: SqlError): boolean => message !== "" && code.startsWith("SQLITE_CORRUPT");

/** The file can't be read: it is damaged, no database at all, or enciphered with another key. */
export const isUnreadable = (error: SqlError): boolean =>
  isDamaged(error) || (Boolean(error.message) && error.code === "SQLITE_NOTADB");
