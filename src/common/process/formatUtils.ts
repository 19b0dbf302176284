/** The processor time that a process has used up to a moment, both in milliseconds. */
export type CpuMoment = { readonly atMs: number; readonly cpuMs: number };

const bytesInMib = 1024 * 1024;

/** In MiB, cut to two decimals. */
export const formatMemSize = (bytes: number): number => Math.trunc((bytes * 100) / bytesInMib) / 100;

/** In percent of one processor, cut to two decimals: more than 100 where several have worked. */
export const getCpuUsage = (from: CpuMoment, to: CpuMoment): number =>
  Math.trunc(((to.cpuMs - from.cpuMs) / (to.atMs - from.atMs)) * 10_000) / 100;
