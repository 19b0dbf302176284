const key = "Feat_Announce-taken";

/** A window of ours has taken the files that are dragged. Out of its window a drag looks the same to its source when nobody has. */
export const noteTaken = (): void => localStorage.setItem(key, String(Date.now()));

export const wereTakenSince = (timeMs: number): boolean => Number(localStorage.getItem(key)) >= timeMs;
