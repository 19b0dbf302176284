import { readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";

const here = (path: string): string => fileURLToPath(new URL(path, import.meta.url));

/** One table for the builds and the tests; the type checker has the same names in tsconfig.base.json. */
export const alias: Record<string, string> = {
  "@": here("src"),
  ...Object.fromEntries(
    readdirSync(here("packages")).map((name) => [`@quorvane/${name}`, here(`packages/${name}/src/index.ts`)]),
  ),
};
