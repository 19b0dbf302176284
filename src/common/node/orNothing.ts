import { isNameRefused } from "@/common/node/isNameRefused";

const codes = new Set(["ENOENT", "ENOTDIR"]);

/** Whether nothing can lie there. Any other failure tells nothing: a folder may be closed to the member, or its disk fail for a moment. */
export const isNothingThere = (error: unknown): boolean =>
  codes.has(String((error as NodeJS.ErrnoException).code)) || isNameRefused(error);

/** For the `catch` of a question to the disk: undefined when there is nothing. Any other failure goes on. */
export function orNothing(error: unknown): undefined {
  if (!isNothingThere(error)) throw error;
  return undefined;
}
