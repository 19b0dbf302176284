/** The built program of that name: all that Node starts by file name lie in one folder. Tests name the folder. */
export const entryFile = (name: string): URL => new URL(`./${name}.js`, process.env["NB_BUILT"] ?? import.meta.url);
