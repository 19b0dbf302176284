const parts: Readonly<Record<string, (date: Date) => number>> = {
  yyyy: (date) => date.getFullYear(),
  m: (date) => date.getMonth() + 1,
  d: (date) => date.getDate(),
  H: (date) => date.getHours(),
  M: (date) => date.getMinutes(),
};

/** Local time by a mask: "yyyy", "mm" or "m", "dd" or "d", "HH", "MM"; all other signs stand for themselves. */
export function pageDateFormat(timeMs: number, mask: string): string {
  const date = new Date(timeMs);
  return mask.replace(/yyyy|mm?|dd?|HH|MM/g, (part) => {
    const read = parts[part] ?? parts[part.slice(1)];
    return String(read?.(date)).padStart(part.length, "0");
  });
}
