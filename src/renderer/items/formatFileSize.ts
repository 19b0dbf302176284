import { OSUtils } from "@/common/OSUtils";

/** Bytes as people read them. A Mac counts in thousands; `macBase` false has it count like all others. */
export function formatFileSize(size: number | string, withUnit = true, macBase = true): string {
  const base = OSUtils.isMacOs() && macBase ? 1_000 : 1_024;
  const bytes = Number(size);
  const step = [base, base ** 2, base ** 3].filter((limit) => bytes >= limit).length;
  // In two steps, and halves go up: 1.499 KB are 2 KB, as everywhere in the program.
  const hundredths = Math.round((bytes / base ** step) * 100) / 100;
  const [unit, text] = [
    ["B", String(bytes)],
    ["KB", String(Math.round(hundredths))],
    ["MB", String(Math.round(hundredths))],
    ["GB", (Math.round(hundredths * 10) / 10).toFixed(1)],
  ][step] as [string, string];
  return withUnit ? `${text} ${unit}` : text;
}
