// Runs every test and ends with one plain line that a person and a build machine read alike.
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { relative } from "node:path";

const report = "dist/test-report.json";
// Without this, a run that dies before writing its report would be judged by the former one; now
// reading the file throws instead.
rmSync(report, { force: true });
const run = spawnSync(
  process.execPath,
  [
    "node_modules/vitest/vitest.mjs",
    "run",
    "--reporter=default",
    "--reporter=json",
    `--outputFile=${report}`,
    ...process.argv.slice(2),
  ],
  { stdio: "inherit" },
);

const { numPassedTests, numFailedTests, numPendingTests, success, testResults } = JSON.parse(readFileSync(report, "utf8"));
/**
 * A passed test that still carries failure messages failed at first and succeeded when repeated.
 */
const retried = testResults.flatMap(({ name, assertionResults }) =>
  assertionResults
    .filter(({ status, failureMessages }) => status === "passed" && failureMessages.length > 0)
    .map(({ fullName }) => `  ${relative("", name)}: ${fullName}`),
);
if (retried.length > 0) console.log(["Passed only at the second try, and to be mended:", ...retried].join("\n"));
const skipped = numPendingTests > 0 ? `, ${numPendingTests} skipped` : "";
console.log(`${numPassedTests} passed, ${numFailedTests} failed${skipped}`);
// Zero passed tests count as failure, so a filter that matches nothing can't look like success. A
// run killed by a signal has status null and fails too.
process.exitCode = run.status === 0 && success && numPassedTests > 0 ? 0 : 1;
