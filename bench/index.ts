/** `npm run bench [-- GROUP]` prints a line a figure: name, value, aim, and "ok" or "short". "transfer" takes in all of "transfer-…". */
import { measureBoards } from "./boards";
import { measureBrowser } from "./browser";
import { measureClient } from "./client";
import { measureContacts } from "./contacts";
import { measureDocuments } from "./documents";
import { measureEditor } from "./editor";
import type { Figure } from "./figure";
import { measurePages } from "./pages";
import { measurePreview } from "./preview";
import { measureRuntime } from "./runtime";
import { measureShell } from "./shell";
import { measureStart } from "./start";
import { measureStores } from "./stores";
import { measureCallsMeanwhile, measureLargeTransfers, measureMemoryAfterwards, measureSmallTransfers } from "./transfer";
import { measureSyncDeleting, measureSyncListing, measureSyncSaving, measureSyncStart, measureSyncUnpacking } from "./sync";

/** Each group starts and ends what it measures. */
const groups: Readonly<Record<string, () => AsyncIterable<Figure>>> = {
  start: measureStart,
  runtime: measureRuntime,
  shell: measureShell,
  pages: measurePages,
  browser: measureBrowser,
  boards: measureBoards,
  contacts: measureContacts,
  documents: measureDocuments,
  editor: measureEditor,
  preview: measurePreview,
  stores: measureStores,
  client: measureClient,
  "transfer-large": measureLargeTransfers,
  "transfer-small": measureSmallTransfers,
  "transfer-memory": measureMemoryAfterwards,
  "transfer-calls": measureCallsMeanwhile,
  "sync-listing": measureSyncListing,
  "sync-start": measureSyncStart,
  "sync-saving": measureSyncSaving,
  "sync-deleting": measureSyncDeleting,
  "sync-unpacking": measureSyncUnpacking,
};

/**
 * Without arguments the list is empty and every group is run.
 */
const chosen = process.argv.slice(2);
/**
 * A name takes a group of just that name or those that go on with a dash after it: "sync" takes in
 * "sync-start", while "sync-st" takes in nothing.
 */
const belongsTo = (group: string, name: string): boolean => group === name || group.startsWith(`${name}-`);
const unknown = chosen.filter((name) => !Object.keys(groups).some((group) => belongsTo(group, name)));
// A name that fits no group ends the run before anything is measured, even when others beside it
// are known.
if (unknown.length > 0) {
  console.error(`no group ${unknown.join(", ")}; there are: ${Object.keys(groups).join(", ")}`);
  process.exit(2);
}

/**
 * A missing aim becomes an infinity, which every number meets, so one comparison serves figures
 * with either bound.
 */
const print = ({ name, value, unit, most = Infinity, least = -Infinity }: Figure): void => {
  const aims = [most === Infinity ? "" : `at most ${most}`, least === -Infinity ? "" : `at least ${least}`].join("");
  // Without aims the text is empty and the figure is printed with no verdict. A value of 1.42 with
  // a most of 1.5 is "ok"; NaN fails any comparison and is "short".
  const aim = aims && `  aim ${aims}  ${value <= most && value >= least ? "ok" : "short"}`;
  console.log(`${name.padEnd(64)} ${value.toFixed(value < 100 ? 2 : 0).padStart(8)} ${unit}${aim}`);
};

// One group after the other, in the order of the table and not of the arguments, so that they do
// not disturb each other's times.
for (const [name, measure] of Object.entries(groups)) {
  if (chosen.length > 0 && !chosen.some((one) => belongsTo(name, one))) continue;
  try {
    for await (const figure of measure()) print(figure);
  } catch (error) {
    console.error(`${name} has failed:`, error); // the others are measured all the same
    // Sets the code without ending the process; the exit() at the end takes it over.
    process.exitCode = 1;
  }
}
process.exit(); // a group that has failed may have left something running
