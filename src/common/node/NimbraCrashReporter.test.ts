import { expect, test, vi } from "vitest";
import { NimbraCrashReporter } from "@/common/node/NimbraCrashReporter";

test("the temporary folder is changed for the start alone, a failed one too, and only once", () => {
  const paths = { temp: "/tmp", userData: "/home/me/.config/Nimbra" };
  const setPath = vi.fn((name: "temp", path: string) => void (paths[name] = path));
  const seen: string[] = [];
  const start = (): void => {
    seen.push(paths.temp);
    throw new Error("no crash reporter");
  };
  const app = { path: (name: keyof typeof paths) => paths[name], setPath };
  const reporter = new NimbraCrashReporter({ app, crash: { start } }, "http://crashes", () => []);
  reporter.start();
  reporter.start();
  expect(seen).toEqual([paths.userData]);
  expect(paths.temp).toBe("/tmp");
});
