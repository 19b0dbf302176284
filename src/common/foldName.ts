/** To members, names are the same when only letter case differs, or the way of writing accents: a Mac has its own. */
export const foldName = (name: string): string => name.normalize().toLowerCase();
