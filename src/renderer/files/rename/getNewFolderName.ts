import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isDir } from "@/renderer/items/fileItemRules";

/** The first free name of the form "base", "base(2)", "base(3)" … among the folders that are there. */
export function getNewFolderName(base: string, files: ReadonlyArray<Pick<UIFileItem, "name" | "type">>): string {
  const taken = files.filter((file) => isDir(file) && file.name.includes(base)).map(({ name }) => name);
  if (!taken.includes(base)) return base;
  const numbers = taken
    .filter((name) => name.startsWith(`${base}(`) && name.endsWith(")"))
    .map((name) => name.slice(base.length + 1, -1))
    .flatMap((text) => (/^[1-9]\d*$/.test(text) ? Number(text) : []));
  const known = new Set(numbers);
  let next = numbers.length > 0 ? Math.min(...numbers) : 2;
  while (known.has(next)) next++;
  return `${base}(${next})`;
}
