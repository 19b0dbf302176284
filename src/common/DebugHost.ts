import { buildInfo } from "@/common/packageFacts";

const isMarkedAsTest = (): boolean => String(buildInfo.ISTEST) === "true";

/** A build of a branch still in work, for its developers. Test builds behave like released ones. */
const isDevelopersBuild = (): boolean => !isMarkedAsTest() && /dev|feature/.test(buildInfo.BRANCH);

/** How developers' builds differ from those that members get. */
export const DebugHost = {
  /** Requests may be led to a test server, and windows offer their debug entries. */
  getDebugConfigFlag: isDevelopersBuild,
  /** Whether the debug menu is closed. */
  getDebugMenuFlag: (): boolean => !isDevelopersBuild(),
  getHost: (): string => (isDevelopersBuild() ? buildInfo.testHost : buildInfo.driveHost),
  getHTTPProtoCol: () => (isDevelopersBuild() ? "http:" : "https:"),
  getWSProtoCol: () => (isDevelopersBuild() ? "ws:" : "wss:"),
  getIsTest: isMarkedAsTest,
  getDockerName: (): string | undefined => buildInfo.docker,
  getDockerTag: (): string | undefined => buildInfo.dockerTag,
};
