import { Stats } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import threads from "node:worker_threads";

const text = 'Object.defineProperty(Stats.prototype,"birthtimeMs",{get:()=>0,set(){}})';

/** For the `--import` of a process: it and its threads find a disk that tells no times of birth, as network drives and old ones do. */
export const withoutBirthTimes = `data:text/javascript,import{Stats}from"node:fs";${text}`;

/** The same for this process, for good, and for the threads that it begins from now on. */
export function forgetBirthTimes(): void {
  Object.defineProperty(Stats.prototype, "birthtimeMs", { get: () => 0, set() {} });
  const { Worker } = threads;
  threads.Worker = class extends Worker {
    constructor(file: string | URL, options?: threads.WorkerOptions) {
      super(file, { ...options, execArgv: ["--import", withoutBirthTimes] });
    }
  };
  syncBuiltinESMExports();
}
