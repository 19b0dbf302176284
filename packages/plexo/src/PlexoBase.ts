/** What a declared method says of the call that it stands for. */
export type Metadata = {
  /** The member under which the built object offers the call. */
  name?: string;
  /** What a call becomes when no client builder takes it. */
  type?: string;
  /** For "addon": which argument goes into which field of the outgoing record. */
  data?: { readonly str?: Readonly<Record<string, number>>; readonly number?: Readonly<Record<string, number>> };
  /** Of the latest call. */
  args?: readonly unknown[];
  /** For the client builder. */
  plexo?: Readonly<Record<string, unknown>>;
};

export type Method = ((...args: never[]) => unknown) & { plexo?: Metadata };

let isLogging = false;
export const toggleLog = (): void => void (isLogging = !isLogging);
export const log = (...values: readonly unknown[]): void => (isLogging ? console.log(...values) : undefined);

/** Decorates a method: `make` says what is added to its metadata. */
export const BaseAnotaionForFunction =
  (make: (method: Method, name: string) => Metadata | undefined) =>
  (method: Method, name: string): void => {
    if (typeof method !== "function") throw new Error("anotaionForFunction error");
    method.plexo = injectInto(method.plexo ?? {}, make(method, name));
  };

export const BaseAnotaionForParam =
  (make: (method: Method, name: string, index: number) => Metadata | undefined) =>
  (method: Method, name: string, index: number): void => {
    if (typeof method !== "function") throw new Error("BaseAnotaionForParam error");
    method.plexo = injectInto(method.plexo ?? {}, make(method, name, index));
  };

type Fields = Readonly<Record<string, unknown>>;
const isRecord = (value: unknown): value is Fields => typeof value === "object" && value !== null && !Array.isArray(value);
const kindOf = (value: unknown): string => (Array.isArray(value) ? "list" : typeof value);

/** Several decorations of one method add up. The later one wins, but never with a value of another kind. */
function injectInto<Whole extends Fields>(existing: Whole, added: Whole | undefined): Whole {
  log("injectInto start", existing, added);
  const merged: Record<string, unknown> = { ...existing, ...added };
  for (const [field, value] of Object.entries(existing)) {
    const next = merged[field];
    if (value === undefined || value === null || next === value) continue;
    if (kindOf(next) !== kindOf(value)) throw new Error(`Already has value for ${field}`);
    if (isRecord(value) && isRecord(next)) merged[field] = injectInto(value, next);
  }
  log("injectInto end", merged);
  return merged as Whole;
}
