const ownSchemes = /^(?:nimbra(?:local)?|lettrio(?:local)?|chalkra):/i;

/** The link with which the program was started, if it was. */
export function findLink(args: readonly string[]): string | undefined {
  const last = args.at(-1) ?? "";
  return ownSchemes.test(last) ? last : undefined;
}
