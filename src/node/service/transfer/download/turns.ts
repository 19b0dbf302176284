/**
 * Fast connections would keep the event loop busy for a tenth of a second and more while pages wait for answers. A few of them go on in
 * each of its turns; there is one loop for all.
 */
const mostInTurn = 4;
const waiting: Array<() => void> = [];

function goOn(): void {
  for (const resume of waiting.splice(0, mostInTurn)) resume();
  if (waiting.length > 0) setImmediate(goOn);
}

/** Calls back when it is this connection's turn again. */
export function waitForTurn(resume: () => void): void {
  if (waiting.push(resume) === 1) setImmediate(goOn);
}
