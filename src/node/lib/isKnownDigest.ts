/** The server writes zeros at the end of a digest that it has not computed. */
export const isKnownDigest = (md5: string): boolean => md5 !== "" && !md5.endsWith("00000");
