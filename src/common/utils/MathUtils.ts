export const MathUtils = {
  /** Whether this occurrence is among those that count, `ratio` of all: 1 takes every one. */
  checkRatio: (ratio: number): boolean => Math.random() < ratio,
};
