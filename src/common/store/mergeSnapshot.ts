type Json = null | undefined | boolean | number | string | readonly Json[] | { readonly [key: string]: Json };

const isNested = (value: Json): value is readonly Json[] | { readonly [key: string]: Json } =>
  typeof value === "object" && value !== null;

/** Lays the shell's state over a page's defaults, so that a field which the shell does not know yet keeps its default. */
export function mergeSnapshot(base: Json, snapshot: Json): Json {
  if (!isNested(snapshot) || !isNested(base) || Array.isArray(base) !== Array.isArray(snapshot)) return snapshot;
  if (Array.isArray(base)) return mergeLists(base, snapshot as readonly Json[]);
  const merged: Record<string, Json> = { ...(base as Record<string, Json>) };
  for (const [key, value] of Object.entries(snapshot as Record<string, Json>)) merged[key] = mergeSnapshot(merged[key], value);
  return merged;
}

/** By position; a single value never replaces one of the defaults, it is added unless they hold it already. */
function mergeLists(base: readonly Json[], snapshot: readonly Json[]): Json[] {
  const merged = [...base];
  const added: Json[] = [];
  snapshot.forEach((value, index) => {
    if (index >= base.length) merged[index] = value;
    else if (isNested(value)) merged[index] = mergeSnapshot(base[index], value);
    else if (!base.includes(value)) added.push(value);
  });
  return [...merged, ...added];
}
