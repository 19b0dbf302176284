import { performance } from "node:perf_hooks";
import { setFlagsFromString } from "node:v8";

const lookMs = 10_000;
/** Of this thread's time. */
const busyShare = 0.1;
/** V8 looks every eight seconds, and cleans up three times. */
const looksToSave = 2;

/**
 * V8 cleans up behind threads that have little to do, but takes those for busy that do nothing at all: hundreds of megabytes of
 * garbage stay after a thousand transfers. It looks more closely when it is to save memory. That costs time, so it is told only
 * when work has ended, for all threads of the process.
 */
export function saveMemoryAtRest(): void {
  let looksAtRest = 0;
  let last = performance.eventLoopUtilization();
  setInterval(() => {
    const now = performance.eventLoopUtilization();
    looksAtRest = performance.eventLoopUtilization(now, last).utilization < busyShare ? looksAtRest + 1 : 0;
    last = now;
    const saves = looksAtRest > 0 && looksAtRest <= looksToSave;
    setFlagsFromString(saves ? "--optimize-for-size" : "--no-optimize-for-size");
  }, lookMs).unref();
}
