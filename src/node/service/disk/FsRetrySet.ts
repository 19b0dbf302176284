/** Files that the program waits for, because another one holds them. Whoever sees the member change one takes it out. */
export const FsRetrySet = new Set<string>();
