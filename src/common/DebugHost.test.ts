/*
 * Checks how branch name and test mark together decide the flags and protocols. The mark wins over
 * the branch, but only as "true": "false" leaves "my-dev" a developers' build.
 */
import { expect, test, vi } from "vitest";
import { DebugHost } from "@/common/DebugHost";

/**
 * Hoisted because `vi.mock` moves above the imports and its factory needs this object.
 */
const { buildInfo } = vi.hoisted(() => ({ buildInfo: { BRANCH: "", ISTEST: undefined as string | boolean | undefined } }));
vi.mock("@/common/packageFacts", () => ({ buildInfo }));

const builds = [
  { branch: "local-release-v2.7", isTest: undefined, isDevelopers: false },
  { branch: "feature/login", isTest: undefined, isDevelopers: true },
  { branch: "feature/login", isTest: "true", isDevelopers: false },
  { branch: "my-dev", isTest: "false", isDevelopers: true },
];
test.each(builds)("a build of $branch, marked as test: $isTest", ({ branch, isTest, isDevelopers }) => {
  // Changed in place, since `DebugHost` reads the same object at each call.
  Object.assign(buildInfo, { BRANCH: branch, ISTEST: isTest });
  expect([DebugHost.getDebugConfigFlag(), DebugHost.getDebugMenuFlag()]).toEqual([isDevelopers, !isDevelopers]);
  expect([DebugHost.getHTTPProtoCol(), DebugHost.getIsTest()]).toEqual([isDevelopers ? "http:" : "https:", isTest === "true"]);
});
