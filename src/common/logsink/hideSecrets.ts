/** The end of a name says it: `vlSkey`, `nimbra_ticket`, `httpIpcToken`, `proxyPassword`. A share link ends with "/s?k=" and its code. */
const names =
  "sid|skey|ukey|encry_?key|file_?key|content_?key|ticket|pwd|passw(?:or)?d|cookies?|cookie_?value|token|secret|vcode|share_?code|authorization|(?<!\\w)s?code|(?<!\\w)sig(?:n(?:ature)?)?|k(?<=(?:/|%2F)s(?:\\?|%3F)k)";
const mark = "\\\\*[\"'`]"; // as written in JSON text that lies in JSON text

/** The parts of a line come with a zero byte between them: the secret may be the next one. */
const separator = `(?:${mark})?\\s*(?:,\\s*(?:${mark})?value(?:${mark})?\\s*)?(?:[:=]|%3D)\\s*\\0?`;
const quoted = `(?<mark>${mark})[\\s\\S]*?(?:(?<!\\\\)\\k<mark>|(?=\\[sub ?log)|$)`;
const list = "[[{][^\\]}]*[\\]}]?";
const bare = "(?:(?:basic|bearer)\\s+)?[^\\s\\0,;&\"'`\\\\)}\\]]+";

const secret = new RegExp(`(?<name>${names})(?<separator>${separator})(?<value>${quoted}|${list}|${bare})`, "gi");
const passwordInAddress = /(:\/\/[^\s/:@]*:)[^\s/@]+@/g;

/** Shows that something is there or not, which a log is read for. */
const tellsNothing = /^\\*["'`]?(?:undefined|null|true|false|)\\*["'`]?$/;

type Found = { name: string; separator: string; value: string; mark?: string };

/**
 * Replaces the value of everything that gives access: session keys, tickets, passwords, cookies, tokens, sign-in codes.
 * It works on text, because most secrets reach a log inside other text: parameters, addresses, headers.
 */
export function hideSecrets(text: string): string {
  return text
    .replace(secret, (all: string, ...rest: unknown[]) => {
      const { name, separator, value, mark } = rest.at(-1) as Found;
      if (tellsNothing.test(value)) return all;
      if (name.toLowerCase() === "code" && isErrorCode(value, mark, text[(rest.at(-3) as number) - 1])) return all;
      return `${name}${separator}***`;
    })
    .replace(passwordInAddress, "$1***@");
}

/** Failures and sign-ins both have a `code`: a bare number, or a word such as ENOENT, is a failure's. */
const isErrorCode = (value: string, mark: string | undefined, before: string | undefined): boolean =>
  mark === undefined ? before !== "?" && before !== "&" : /^\W*E[A-Z_]+\W*$/.test(value);
