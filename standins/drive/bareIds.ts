import { randomUUID } from "node:crypto";

const idMark = randomUUID();
const markedIds = new RegExp(`"${idMark}(-?\\d+)"`, "g");

/** JSON with ids as bare digits. Long lists are written several times faster than by a writer that knows such numbers. */
export const withBareIds = (value: object): string =>
  JSON.stringify(value, (_name, part: unknown) => (typeof part === "bigint" ? `${idMark}${part}` : part)).replace(
    markedIds,
    "$1",
  );
