import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { InvokeShell } from "@/node/lib/invoke";
import { createNimbraPipeIpc } from "@/node/service/halyx/NimbraPipeIpc";

const names = { nimbraName: "Cloud", lettrioName: "Docs" };
let asked: unknown[];
let answer: () => Promise<unknown>;
const silent = (): Promise<never> => new Promise(() => {});
const invokeShell = ((_method: string, [path]: [string]) => {
  asked.push(path);
  return answer();
}) as unknown as InvokeShell;

beforeEach(() => {
  vi.useFakeTimers();
  asked = [];
});
afterEach(() => void vi.useRealTimers());

/** What the call has come to once the time for an answer is over. */
async function outcomeOf(call: Promise<unknown>): Promise<unknown> {
  const outcome = call.catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(2000);
  return outcome;
}

test("Halyx names the faces; without its answer they keep their own names", async () => {
  const ipc = createNimbraPipeIpc(invokeShell);
  answer = async () => names;
  expect(await ipc.customName()).toEqual(names);
  answer = () => Promise.reject(new Error("no link"));
  expect(await outcomeOf(ipc.customName())).toEqual({ nimbraName: "Nimbra", lettrioName: "Lettrio" });
});

test("after five silences Halyx is left alone for an hour, then asked again", async () => {
  const ipc = createNimbraPipeIpc(invokeShell);
  answer = silent;
  for (let n = 0; n < 5; n++) expect(await outcomeOf(ipc.getEncryptMode())).toBe("Not Support");
  await expect(ipc.getEncryptMode()).rejects.toThrow("Not Support");
  expect(asked).toHaveLength(5);

  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(await outcomeOf(ipc.getEncryptMode())).toBe("Not Support");
  await expect(ipc.getEncryptMode()).rejects.toThrow("Not Support");
  expect(asked).toHaveLength(6);

  answer = async () => ({ cryptType: 1 });
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(await ipc.getEncryptMode()).toEqual({ cryptType: 1 });
});
