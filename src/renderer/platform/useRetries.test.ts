import { expect, onTestFinished, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { useRetries } from "@/renderer/platform/useRetries";

test("what has failed is asked for again until it comes, or nobody looks at it any more", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const hasFailed = ref(false);
  const retry = vi.fn<() => void>();
  const scope = effectScope();
  scope.run(() => useRetries(() => hasFailed.value, retry));
  const callsAfter = async (isMissing: boolean): Promise<number> => {
    retry.mockClear();
    hasFailed.value = isMissing;
    await nextTick();
    vi.advanceTimersByTime(60_000);
    return retry.mock.calls.length;
  };
  expect(await callsAfter(false)).toBe(0);
  expect(await callsAfter(true)).toBeGreaterThan(1);
  expect(await callsAfter(false)).toBe(0);
  await callsAfter(true);
  scope.stop();
  expect(await callsAfter(true)).toBe(0);
});
