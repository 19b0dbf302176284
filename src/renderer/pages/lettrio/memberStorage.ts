import type { Logic } from "@/renderer/platform/Logic";

/** What the window remembers of one member in one company: the next one finds nothing of it. */
export function memberStorage<Value>(name: string, { getCorpInfo }: Pick<Logic, "getCorpInfo">) {
  const keyNow = (): string => {
    const { corpid, vid } = getCorpInfo();
    return `${name}/${corpid}/${vid}`;
  };
  return {
    read(): Value | undefined {
      try {
        return JSON.parse(localStorage.getItem(keyNow()) ?? "null") ?? undefined;
      } catch {
        return undefined;
      }
    },
    write: (value: Value): void => localStorage.setItem(keyNow(), JSON.stringify(value)),
  };
}
