/*
 * Lets two Registry objects write 80 values under one key of a shared profile at once, then reads
 * each one's values through the other.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { Registry } from "@/common/node/registry";

const profile = mkdtempSync(join(tmpdir(), "registry-"));
afterAll(() => rmSync(profile, { recursive: true }));

test("processes that write the registry at once lose nothing of each other's", async () => {
  const key = "Software\\Quorvane\\NimbraLocal";
  const [shell, service] = [new Registry(profile), new Registry(profile)];
  const numbers = Array.from({ length: 40 }, (_, number) => String(number));
  await Promise.all(
    numbers.flatMap((number) => [shell.write(key, `a${number}`, number), service.write(key, `b${number}`, number)]),
  );
  // Key and name are lower-cased before they become file names, so "A7" finds what was written as
  // "a7".
  expect(await Promise.all(numbers.map((number) => service.read(key.toLowerCase(), `A${number}`)))).toEqual(numbers);
  expect(await Promise.all(numbers.map((number) => shell.read(key, `b${number}`)))).toEqual(numbers);
  await service.remove(key, "a1");
  // A removed value reads like one that never was.
  expect(await shell.read(key, "a1")).toBe("");
});
