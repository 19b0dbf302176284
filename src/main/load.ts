import { pathToFileURL } from "node:url";
import { entryFile } from "@/common/entryFile";
import { version } from "@/common/packageFacts";
import { HotScripts } from "@/main/updates/HotScripts";
import { readLaunch } from "@/main/launch";

/** What is started first, always as it was installed: newer scripts may lie in the profile, and take over from here. */
const { userData } = readLaunch(process.argv.slice(2));
const installed = entryFile("program");
const newer = new HotScripts(userData).takeProgram(version);
try {
  await import((newer === undefined ? installed : pathToFileURL(newer)).href);
} catch (error) {
  if (newer === undefined) throw error;
  console.error("the newer scripts can't be loaded:", error);
  await import(installed.href);
}
