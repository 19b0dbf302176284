import type { PathSegment } from "@/common/contract/fileManager";

/** How a path is shown: whole, with names cut short, or with "..." in place of the folders in its middle. */
export const BreadType = { normal: 1, cut: 2, collapsed: 3 } as const;
export type BreadType = (typeof BreadType)[keyof typeof BreadType];

const mostSteps = 8;

/** Widths are pixels: the room, that of a name, and of what stands between two names. */
export function getBreadType(
  path: readonly PathSegment[],
  room: number,
  widthOf: (name: string) => number,
  separator: number,
): BreadType {
  if (path.length > mostSteps) return BreadType.collapsed;
  const needed = path.reduce((sum, { name }) => sum + widthOf(name), separator * (path.length - 1));
  if (needed <= room || room === 0) return BreadType.normal;
  return path.length > 3 ? BreadType.collapsed : BreadType.cut;
}
