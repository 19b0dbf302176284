/**
 * JSON as usual, but a 64-bit integer goes out as decimal text: whoever reads it would round a number. The platform's writer
 * refuses them, and goes first because it is many times faster alone than with a function of ours.
 */
export function writeJson(value: unknown): string {
  try {
    return JSON.stringify(value);
  } catch {
    return JSON.stringify(value, (_name, part: unknown) => (typeof part === "bigint" ? String(part) : part));
  }
}
