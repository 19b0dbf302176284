import { buildInfo as built, name, version, versionCode } from "../../package.json";

/** What the build system says of a build. A text "true" counts like the value. */
export type BuildInfo = {
  readonly JOBNAME: string;
  readonly BRANCH: string;
  readonly isForceStandalongLogin: string;
  readonly ISTEST?: string | boolean;
};

export { name, version, versionCode };
export const buildInfo: BuildInfo = built;
