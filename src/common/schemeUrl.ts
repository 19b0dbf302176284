/** A command that somebody gives the program as an address, "nimbra://public.action/openhomepage?from=shortcut". */
export type SchemeUrl = {
  /** In lower case, with its colon; empty when the text was no address. */
  readonly protocol: string;
  /** The command, with its slash. */
  readonly pathname: string;
  readonly query: Readonly<Partial<Record<string, string>>>;
};

const address = /^([a-z][a-z0-9+.-]*:)(?:\/\/[^/?#]*)?([^?#]*)(?:\?([^#]*))?/i;

/** What can't be decoded stays as it is. */
const decode = (text: string): string =>
  text.replace(/(?:%[0-9a-f]{2})+/gi, (codes) => {
    try {
      return decodeURIComponent(codes);
    } catch {
      return codes;
    }
  });

/** Takes any text. Of two equal names in the query the first one counts. */
export function parseSchemeUrl(text: string): SchemeUrl {
  const [, protocol = "", pathname = "", search = ""] = address.exec(text) ?? [];
  const query = Object.create(null) as Record<string, string>; // names come from outside: none is inherited
  for (const pair of search.split("&")) {
    const [name = "", ...value] = pair.split("=");
    if (name !== "") query[decode(name)] ??= decode(value.join("="));
  }
  return { protocol: protocol.toLowerCase(), pathname, query };
}
