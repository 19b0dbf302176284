import type { Company } from "./company/company";
import { growCompany } from "./company/growCompany";
import { Sessions } from "./drive/sessions";
import { Faults } from "./faults";
import { Journal } from "./journal";
import { SignInCodes } from "./signInCodes";

/** What all stand-ins share. */
export type World = {
  readonly company: Company;
  readonly codes: SignInCodes;
  readonly sessions: Sessions;
  readonly journal: Journal;
  readonly faults: Faults;
};

export const makeWorld = (seed: string): World => ({
  company: growCompany(seed),
  codes: new SignInCodes(),
  sessions: new Sessions(),
  journal: new Journal(),
  faults: new Faults(),
});
