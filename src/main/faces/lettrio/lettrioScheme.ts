/*
 * Sorts a link's text into one of a few kinds by its protocol and exact path, so that callers can
 * branch on the kind without parsing the link.
 */
import { parseSchemeUrl, type SchemeUrl } from "@/common/schemeUrl";

/** What a link that the installed program was started with is for. */
const SCHEME_TYPE = {
  NONE: "NONE",
  UNKNOW: "UNKNOW",
  LETTRIO_OPEN_MAIN: "LETTRIO_OPEN_MAIN",
  LETTRIO_OPEN_DOC: "LETTRIO_OPEN_DOC",
  LETTRIO_TEMPLATE: "LETTRIO_TEMPLATE",
  LETTRIO_FORM_TEMPLATE: "LETTRIO_FORM_TEMPLATE",
} as const;

const types: ReadonlyMap<string, keyof typeof SCHEME_TYPE> = new Map([
  ["/openmain", "LETTRIO_OPEN_MAIN"],
  ["/openlettrio", "LETTRIO_OPEN_DOC"],
  ["/template", "LETTRIO_TEMPLATE"],
  ["/formTemplate", "LETTRIO_FORM_TEMPLATE"],
]);

function getSchemeTypeByUrl(url: SchemeUrl | undefined): keyof typeof SCHEME_TYPE {
  if (!url) return "NONE";
  // An unlisted path finds nothing in the map and falls to "UNKNOW", as does any other protocol,
  // plain "lettrio:" included.
  return (url.protocol.startsWith("lettriolocal:") && types.get(url.pathname)) || "UNKNOW";
}

export const getSchemeTypeByString = (text: string | undefined) => getSchemeTypeByUrl(text ? parseSchemeUrl(text) : undefined);
