import { beforeEach, expect, test, vi } from "vitest";
import { FatalErrorHelper, FatalErrorMsgType } from "@/common/error/FatalErrorHelper";
import type { Preference } from "@/common/node/Preference";

const now = 10 ** 12;
const twoDaysMs = 172_800_000;
const kind = FatalErrorMsgType.CERTIFICATE_VALID;

beforeEach(() => {
  vi.useFakeTimers({ now });
  return () => void vi.useRealTimers();
});

function openHelper(): FatalErrorHelper {
  const stored = new Map<string, unknown>();
  const preference = {
    get: async (key: string) => stored.get(key),
    set: async (key: string, value: unknown) => void stored.set(key, value),
  };
  return new FatalErrorHelper(preference as unknown as Preference);
}

test.each([
  { name: "never shown", kind, shownAt: undefined, isShown: true },
  { name: "shown two days ago", kind, shownAt: now - twoDaysMs, isShown: false },
  { name: "shown a moment earlier", kind, shownAt: now - twoDaysMs - 1, isShown: true },
  { name: "unknown", kind: "something else", shownAt: 1, isShown: false },
])("whether the window of a fatal error shows: $name", async ({ kind: asked, shownAt, isShown }) => {
  const helper = openHelper();
  if (shownAt) await helper.saveLastShowTime(asked, shownAt);
  expect(await helper.checkNeedShowWindow(asked)).toBe(isShown);
});

test("of errors at the same time one shows the window", async () => {
  const helper = openHelper();
  expect(await Promise.all([kind, kind, kind].map((each) => helper.claimWindow(each)))).toEqual([true, false, false]);
});
