export type PerformanceDumperCalls = {
  /**
   * For developers: writes statistics of the local service into a text file and opens it. 1 requests, 2 how often SQL
   * statements ran, 3 the slowest ones, 4 log lines by category, 5 the average cost of statements, 6 checks of file paths.
   */
  "PerformanceDumper.dump": (kind: number) => Promise<void>;
};

export const performanceDumperCallable: Readonly<Record<keyof PerformanceDumperCalls, true>> = {
  "PerformanceDumper.dump": true,
};
