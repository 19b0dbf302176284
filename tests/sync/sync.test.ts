import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { entryFile } from "@/common/entryFile";
import type { Step } from "./steps";
import { SyncWorld } from "./SyncWorld";

let world: SyncWorld;
beforeAll(async () => {
  world = await SyncWorld.open(mkdtempSync(join(tmpdir(), "sync-")), fileURLToPath(entryFile("syncLoop")));
});
afterAll(() => world.close());

/** The shortest forms of what random work has found. */
const found: ReadonlyArray<{ readonly name: string; readonly steps: readonly Step[] }> = [
  {
    name: "a colleague's new file comes while the member's own of that name is on its way up",
    steps: [
      { do: "save", who: 1, at: "docs/z", how: "write", pauseMs: 0 },
      { do: "put", at: "docs/z", pauseMs: 0 },
      { do: "hear", who: 1, pauseMs: 0 },
    ],
  },
];

test.each(found)("nothing is lost, doubled or apart when $name", async ({ steps }) => {
  for (let tries = 0; tries < 2; tries++) expect(await world.run(steps)).toEqual([]);
});
