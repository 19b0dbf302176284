import { programSchemes, schemeOf } from "@/common/linkSchemes";

/** The link with which the program was started, if it was. */
export function findLink(args: readonly string[]): string | undefined {
  const last = args.at(-1) ?? "";
  return programSchemes.some((scheme) => scheme === schemeOf(last)) ? last : undefined;
}
