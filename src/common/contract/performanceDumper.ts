import { Call } from "@/common/contract/call";

export const PerformanceDumper = {
  /**
   * For developers: writes statistics of the local service into a text file and opens it. 1 requests, 2 how often SQL
   * statements ran, 3 the slowest ones, 4 log lines by category, 5 the average cost of statements, 6 checks of file paths.
   */
  dump: new Call<(kind: number) => Promise<void>>(),
};
