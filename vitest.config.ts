import { availableParallelism } from "node:os";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vitest/config";
import { alias } from "./vite.alias.ts";

const shared = {
  resolve: { alias },
  plugins: [vue()],
};
/** On a busy machine what takes milliseconds may take many seconds. Only what never comes is waited for so long. */
const patience = {
  setupFiles: "tests/patience.ts",
  testTimeout: 300_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
  // One busy moment of the build machine is no fault. Whoever works here sees every failure.
  retry: process.env["CI"] ? 1 : 0,
};
/** A single worker would run the tests of all pages in one window, which belongs to the first of them. */
const maxWorkers = Math.max(2, availableParallelism() - 1);
/** Each of these tests keeps several processes busy: the program's own and those of its browser. */
const maxPrograms = Math.max(2, availableParallelism() >> 1);
const env = { NB_BUILT: new URL("dist/node/_", import.meta.url).href, NB_STRICT: "1" };

export default defineConfig({
  test: {
    globalSetup: "tests/temporaryFolder.ts",
    projects: [
      {
        ...shared,
        test: {
          name: "node",
          ...patience,
          env,
          pool: "forks",
          maxWorkers,
          include: ["{src,packages,standins}/**/*.test.ts"],
          exclude: ["src/renderer/**"],
        },
      },
      {
        ...shared,
        test: {
          name: "pages",
          ...patience,
          pool: "vmThreads",
          maxWorkers,
          environment: "happy-dom",
          // The formatter of log lines must write the same text in pages as in Node.
          include: ["src/renderer/**/*.test.ts", "src/common/logsink/substrLog.test.ts"],
        },
      },
      {
        ...shared,
        test: {
          name: "whole",
          env,
          pool: "forks",
          maxWorkers: maxPrograms,
          sequence: { groupOrder: 1 },
          include: ["tests/**/*.test.ts"],
          ...patience,
        },
      },
    ],
  },
});
