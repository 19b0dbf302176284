export type Figure = {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  /** The most it should be; a figure without one is printed plainly. */
  readonly most?: number;
};
