type Placed = { readonly position: number; readonly topPosition: number };

/** Quick-access spaces apart from the others, in the order given. */
export function partition<Space extends Placed>(spaces: readonly Space[]): { top: Space[]; normal: Space[] } {
  return {
    top: spaces.filter((space) => Number(space.topPosition) !== 0),
    normal: spaces.filter((space) => Number(space.topPosition) === 0),
  };
}

/** Quick-access spaces first, each group by its own places. */
export function sortAll<Space extends Placed>(spaces: readonly Space[]): Space[] {
  const { top, normal } = partition(spaces);
  return [
    ...top.sort((one, other) => one.topPosition - other.topPosition),
    ...normal.sort((one, other) => one.position - other.position),
  ];
}
