import { HashPool } from "@/renderer/editor/uploads/HashPool";

let shared: HashPool | undefined;

/** One for all uploaders of a page, as the first of them wants it. That one hears how it has begun. */
export function pageHashPool(workerCount: number, onStart: (result: "init success" | "init fail") => void): HashPool {
  if (shared) return shared;
  const pool = new HashPool();
  shared = pool;
  const startWorker = (): Promise<void> =>
    pool.fork(new Worker(new URL("./hashWorker.ts", import.meta.url), { type: "module", name: "hashWorker" }));
  Promise.all(Array.from({ length: workerCount }, startWorker)).then(
    () => onStart("init success"),
    () => onStart("init fail"),
  );
  return pool;
}
