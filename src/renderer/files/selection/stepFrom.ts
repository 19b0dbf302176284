export type Direction = "up" | "down" | "left" | "right";

/**
 * Where an arrow key leads in `count` files that stand `columns` in a line; undefined at the edge.
 * Without a file to begin at, `from` is -1.
 */
export function stepFrom(from: number, direction: Direction, count: number, columns: number): number | undefined {
  const isOnLastLine = from >= 0 && Math.floor(from / columns) === Math.floor((count - 1) / columns);
  const target = {
    left: from - 1,
    right: from + 1,
    up: from - columns,
    // The last line may be a short one.
    down: isOnLastLine ? count : Math.min(from + columns, count - 1),
  }[direction];
  return target >= 0 && target < count ? target : undefined;
}
