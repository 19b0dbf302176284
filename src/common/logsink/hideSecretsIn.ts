import { hideSecrets } from "@/common/logsink/hideSecrets";

const isSecret = (name: string, text: string): boolean => hideSecrets(`${name}=${JSON.stringify(text)}`) === `${name}=***`;

/** A copy of a plain value without what gives access: in texts, and in fields that are named like it. */
export function hideSecretsIn<Value>(value: Value): Value {
  const hide = (part: unknown): unknown => {
    if (typeof part === "string") return hideSecrets(part);
    if (Array.isArray(part)) return part.map(hide);
    if (typeof part !== "object" || part === null) return part;
    return Object.fromEntries(
      Object.entries(part).map(([name, inner]) => [
        name,
        typeof inner === "string" && isSecret(name, inner) ? "***" : hide(inner),
      ]),
    );
  };
  return hide(value) as Value;
}
