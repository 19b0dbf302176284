import { AccessChanges } from "./company/accessChanges";
import type { Company, Member } from "./company/company";
import { DirectoryChanges } from "./company/directoryChanges";
import { FileChanges } from "./company/fileChanges";
import { growCompany, growSecondCompany } from "./company/growCompany";
import { SpaceChanges } from "./company/spaceChanges";
import { Sessions } from "./drive/sessions";
import { Faults } from "./faults";
import { Journal } from "./journal";
import { SignInCodes } from "./signInCodes";

/** What all stand-ins share, as a company sees it. */
export type World = {
  readonly company: Company;
  readonly directory: DirectoryChanges;
  readonly spaces: SpaceChanges;
  readonly files: FileChanges;
  readonly access: AccessChanges;
  readonly codes: SignInCodes;
  readonly sessions: Sessions;
  readonly journal: Journal;
  readonly faults: Faults;
  /** Where the drive server answers: what the links in its replies begin with. */
  origin: string;
  /** One for each company on the same servers, all with the same sessions. The sample's own comes first. */
  readonly worlds: readonly World[];
};

export function makeWorld(seed: string): World {
  const first = growCompany(seed);
  // Neither of the first two members, whom people and tests try everything else as.
  const second = growSecondCompany(seed, first.members[2] as Member);
  const common = { codes: new SignInCodes(), sessions: new Sessions(), journal: new Journal(), faults: new Faults() };
  const worlds: World[] = [];
  for (const company of [first, second]) {
    worlds.push({
      company,
      directory: new DirectoryChanges(company),
      spaces: new SpaceChanges(company),
      files: new FileChanges(company),
      access: new AccessChanges(company),
      ...common,
      origin: "",
      worlds,
    });
  }
  return worlds[0] as World;
}

/** That of the company in which this is somebody's member id. */
export const worldOf = ({ worlds }: World, vid: bigint): World | undefined => worlds.find(({ company }) => company.member(vid));
