import { expect, test, vi } from "vitest";
import type { Preference } from "@/common/node/Preference";
import { CompanyCipher } from "@/node/service/transfer/CompanyCipher";

test("uploads take the cipher of the last answer while Halyx is silent, and wait when there was none", async () => {
  const kept = new Map<string, unknown>();
  const preference = {
    get: async (key: string) => kept.get(key),
    set: async (key: string, value: unknown) => void kept.set(key, value),
  } as unknown as Preference;
  const getEncryptMode = vi.fn(async (): Promise<{ cryptType: number }> => Promise.reject(new Error("Not Support")));
  const start = (corpId = "1") => new CompanyCipher({ getEncryptMode }, preference, { corpId }, 10);
  const { signal } = new AbortController();

  expect(await start().ofDownloads()).toBe("aes"); // what comes tells better
  const waiting = start().ofUploads(signal);
  await vi.waitFor(() => expect(getEncryptMode.mock.calls.length).toBeGreaterThan(3));
  getEncryptMode.mockResolvedValueOnce({ cryptType: 1 });
  expect(await waiting).toBe("sm4");
  expect(await start().ofUploads(signal)).toBe("sm4");
  expect(await start("2").ofDownloads()).toBe("aes");
});
