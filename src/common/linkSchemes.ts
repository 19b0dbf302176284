/** Addresses that the system opens for us. It gets no others. */
export const systemSchemes = ["http", "https", "mailto", "halyx"] as const;

/** Commands of the program that also come by way of the system. */
export const programSchemes = ["nimbra", "nimbralocal", "lettrio", "lettriolocal", "chalkra"] as const;

/** Commands that only pages of ours understand. */
const pageSchemes = ["adurladpter", "tknimbra"] as const;

/** All that a link may lead to. */
export const linkSchemes = [...systemSchemes, ...programSchemes, ...pageSchemes];

/** Without its colon, in lower case; empty when there is none. */
export const schemeOf = (address: string): string => /^\s*([a-z][a-z\d+.-]*):/i.exec(address)?.[1]?.toLowerCase() ?? "";
