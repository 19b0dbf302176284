import type { keptTexts as real } from "@/renderer/platform/keptTexts";

/** By their keys. */
export const texts = new Map<string, string>();

/** In place of the browser's database, which tests of pages don't have. */
export const keptTexts: typeof real = {
  read: async (key) => texts.get(key),
  write: async (key, text) => void texts.set(key, text),
  remove: async (key) => void texts.delete(key),
};
