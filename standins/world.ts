import { AccessChanges } from "./company/accessChanges";
import type { Company } from "./company/company";
import { DirectoryChanges } from "./company/directoryChanges";
import { FileChanges } from "./company/fileChanges";
import { growCompany } from "./company/growCompany";
import { SpaceChanges } from "./company/spaceChanges";
import { Sessions } from "./drive/sessions";
import { Faults } from "./faults";
import { Journal } from "./journal";
import { SignInCodes } from "./signInCodes";

/** What all stand-ins share. */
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
};

export function makeWorld(seed: string): World {
  const company = growCompany(seed);
  return {
    company,
    directory: new DirectoryChanges(company),
    spaces: new SpaceChanges(company),
    files: new FileChanges(company),
    access: new AccessChanges(company),
    codes: new SignInCodes(),
    sessions: new Sessions(),
    journal: new Journal(),
    faults: new Faults(),
    origin: "",
  };
}
