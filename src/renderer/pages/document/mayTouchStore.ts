/**
 * Whether a document may have what it asks of the store. All documents share that, and what has been typed in one and not been
 * sent stands nowhere else: so each reaches its own keys alone. They begin "<document>_<member>_", what was fetched ahead for it
 * "<member>_<document>_". Only the counts of all keys together are there for everybody: by them a document without a network
 * learns who is signed in.
 */
export function mayTouchStore(docId: string, request: unknown): boolean {
  const { method, params } = (request ?? {}) as { readonly method?: unknown; readonly params?: unknown };
  const [first, second] = Array.isArray(params) ? (params as readonly unknown[]) : [];
  const isOwnKey = (key: unknown): boolean => {
    if (typeof key !== "string" || docId === "") return false;
    const [, member = ""] = /^(\d+_)/.exec(key) ?? [];
    return key.startsWith(`${docId}_`) || key.slice(member.length).startsWith(`${docId}_`);
  };
  const areOwn = (conditions: unknown): boolean =>
    Array.isArray(conditions) &&
    (conditions as ReadonlyArray<{ readonly value?: unknown } | null>).every((condition) => {
      const { value } = condition ?? {};
      return isOwnKey(typeof value === "object" && value !== null ? (value as { readonly lower?: unknown }).lower : value);
    });
  const ofEntries = (entries: unknown): boolean =>
    Array.isArray(entries) &&
    (entries as ReadonlyArray<{ readonly key?: unknown } | null>).every((entry) => isOwnKey(entry?.key));
  const conditionsOf = (query: unknown): unknown => (query as { readonly _conditions?: unknown } | null | undefined)?._conditions;

  switch (method) {
    case "get":
      return areOwn(conditionsOf(first));
    case "getAll":
      return areOwn(conditionsOf(first)) || (!second && isWhole(conditionsOf(first)));
    case "set":
      return ofEntries(first);
    case "deleteAndWrite":
      return areOwn(first) && ofEntries(second);
    default:
      return false;
  }
}

/** Grouped up to the first "_", keys name no document. */
const isWhole = (conditions: unknown): boolean =>
  Array.isArray(conditions) &&
  conditions.length === 1 &&
  (conditions as ReadonlyArray<{ readonly value?: { readonly lower?: unknown } } | null>)[0]?.value?.lower === "";
