/*
 * Builds a small program with Vite, source map included, and runs it in a Node process of its own,
 * since mapStacks changes Error for the whole process. The stack it prints must name places in the
 * TypeScript source.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { execFile } from "node:child_process";
import { pathToFileURL } from "node:url";
import { build } from "vite";
import { expect, test } from "vitest";

test("a built program's failure names the written line", async (context) => {
  const folder = await mkdtemp(join(tmpdir(), "nb-stacks-"));
  context.onTestFinished(() => rm(folder, { recursive: true }));
  const module = pathToFileURL(join(import.meta.dirname, "mapStacks.ts")).pathname;
  const entry = join(folder, "failing.ts");
  await writeFile(
    entry,
    `import { mapStacks } from ${JSON.stringify(module)};
mapStacks();
type Unused = { a: 1 };
function fail(): never {
  throw new TypeError("broken");
}
try { fail(); } catch (error) { console.log((error as Error).stack); }`,
  );
  await build({
    root: folder,
    logLevel: "error",
    configFile: false,
    build: {
      ssr: entry,
      sourcemap: true,
      outDir: join(folder, "out"),
      rolldownOptions: { output: { entryFileNames: "failing.js" } },
    },
  });
  // Node looks for the nearest package.json upwards from out/failing.js, and this one makes it run
  // the file as an ES module.
  await writeFile(join(folder, "package.json"), '{"type":"module"}');
  const { stdout } = await promisify(execFile)(process.execPath, [join(folder, "out/failing.js")]);
  const [message, place, next] = stdout.split("\n");
  expect([message, place]).toEqual(["TypeError: broken", `    at fail (${entry}:5:9)`]);
  expect(next).toContain(`${entry}:7:`);
});
