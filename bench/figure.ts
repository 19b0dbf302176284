export type Figure = {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  /** The most it should be; a figure without one is printed plainly. */
  readonly most?: number;
  /** The least it should be. */
  readonly least?: number;
};

export const median = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
