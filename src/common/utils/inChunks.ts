/** The list in order, in parts of at most `length`. */
export function* inChunks<Value>(values: readonly Value[], length: number): Generator<readonly Value[]> {
  for (let from = 0; from < values.length; from += length) yield values.slice(from, from + length);
}
