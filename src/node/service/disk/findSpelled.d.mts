/**
 * Answers existing paths unchanged, and names without a match as given.
 */
export function findSpelled(path: string): string;
