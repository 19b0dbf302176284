import { Logger } from "@/common/logsink";

const log = new Logger("StringUtils");

/** Folders and online documents: what has no preview of its own. */
export const typesWithoutPreview: ReadonlySet<unknown> = new Set([1, 10, 11, 12, 13, 20, 21, 22, 23, 30]);

/** Numbers are padded to this length, so that they sort by value. */
const tokenLength = 20;

/** A run that reads as a number, as a token; blanks alone do, and give "NaN". */
function toToken(run: string): string {
  if (Number.isNaN(Number(run))) return run;
  return Number.parseInt(run, 10).toString(16).padStart(tokenLength, "0");
}

export const StringUtils = {
  isEmpty(value: string | readonly unknown[] | null | undefined): boolean {
    return !value?.length;
  },

  /** Exact: a type that is a text is none of them. */
  isNotFilterType(fileType: unknown): boolean {
    return !typesWithoutPreview.has(fileType);
  },

  replaceAll(text: string, find: string, replacement: string): string {
    return text.replaceAll(find, () => replacement); // as a text it would have signs of its own, such as "$&"
  },

  /** Without the point; "" when there is none. */
  ext(name: unknown): string {
    return typeof name === "string" && name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "";
  },

  /** The sort key of a file name. It is stored with each file, so its form must never change. */
  encodeAlphanumeric(name: string): string {
    if (!name) return name;
    try {
      return name.replace(/[\d\s]+|[^\d\s]+/g, toToken);
    } catch {
      log.error(`encodeAlphanumeric fail ${name} `); // a name that is no text
      return name;
    }
  },
};
