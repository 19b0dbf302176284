export type LinkQuery = Readonly<Partial<Record<string, string>>>;

/** What a command is about, and its query. An address within the query may have a "?" or "#" of its own. */
export function parseCustomUrl(text: string): { readonly target: string; readonly query: LinkQuery } {
  const [target = ""] = text.split("?", 1);
  return { target, query: Object.fromEntries(new URLSearchParams(text.slice(target.length + 1))) };
}
