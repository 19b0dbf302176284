const codes = new Set(["EINVAL", "EILSEQ", "ENAMETOOLONG"]);

/** The disk takes no file or folder of that name: there are some for Windows that take no ":" or "?", on any system. */
export const isNameRefused = (error: unknown): boolean => codes.has(String((error as NodeJS.ErrnoException).code));
