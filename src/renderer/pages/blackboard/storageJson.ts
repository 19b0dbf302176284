/** Values of this window that may be forgotten. */
export const storageJson = {
  /** Nothing when there is none, or when it can't be read. */
  getValue<Value>(key: string): Value | undefined {
    try {
      return (JSON.parse(localStorage.getItem(key) ?? "null") as Value | null) ?? undefined;
    } catch {
      return undefined;
    }
  },
  setValue: (key: string, value: unknown): void => localStorage.setItem(key, JSON.stringify(value)),
};
