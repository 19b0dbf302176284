import type { AdminServerConfig } from "@/common/contract/mainService";
import { signIn } from "../../package.json";

/** Who signs a member in whom Halyx doesn't. */
export type SignInService = {
  /** The drive server, as Halyx describes that of its company. */
  readonly drive: AdminServerConfig;
  /** The origin of Halyx' web pages, which show the code to scan. */
  readonly qrCode: string;
};

/** That of the build, unless whoever starts the program names another, as the sample does. */
export function readSignInService(): SignInService {
  const named = process.env["NB_SIGN_IN"];
  return named ? (JSON.parse(named) as SignInService) : signIn;
}
