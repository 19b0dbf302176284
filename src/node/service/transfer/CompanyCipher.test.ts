import { expect, test, vi } from "vitest";
import type { Preference } from "@/common/node/Preference";
import { CompanyCipher } from "@/node/service/transfer/CompanyCipher";

test("uploads take the cipher of the last answer while Halyx is silent, and wait when there was none", async () => {
  vi.useFakeTimers();
  const kept = new Map<string, unknown>();
  const preference = {
    get: async (key: string) => kept.get(key),
    set: async (key: string, value: unknown) => void kept.set(key, value),
  } as unknown as Preference;
  const getEncryptMode = vi.fn(async (): Promise<{ cryptType: number }> => Promise.reject(new Error("Not Support")));
  const start = (corpId = "1") => new CompanyCipher({ getEncryptMode }, preference, { corpId });
  const { signal } = new AbortController();

  expect(await start().ofDownloads()).toBe("aes"); // what comes tells better
  const waiting = start().ofUploads(signal);
  await vi.advanceTimersByTimeAsync(5000);
  getEncryptMode.mockResolvedValueOnce({ cryptType: 1 });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await waiting).toBe("sm4");
  expect(await start().ofUploads(signal)).toBe("sm4");
  expect(await start("2").ofDownloads()).toBe("aes");
  vi.useRealTimers();
});
