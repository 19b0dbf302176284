/*
 * Builds what the sign-in pages can call while there is no member yet. The calls go through the
 * session's own connection and need no tables of an account. Two services appear here with a
 * single method each, and the signed-in member has fuller ones under the same names.
 */
import type { CorpMember } from "@/common/contract/accountServices";
import { Vorlix_ActiveFunc } from "@/common/wire/directory";
import { diskmng, Vorlix_ActiveReq } from "@/node/model/logic_model/diskmng";
import type { ServiceHost } from "@/node/service/ServiceHost";
import { fetchBrief } from "@/node/service/corp/fetchBrief";
import type { Stores } from "@/node/service/createStores";
import type { Session } from "@/node/service/createSession";
import { LoginManager } from "@/node/service/login/LoginManager";
import { LoginReports } from "@/node/service/login/LoginReports";
import type { Reports } from "@/node/service/createReports";
import type { Network } from "@/node/service/createNetwork";

type Parts = Session &
  Pick<Network, "standAlone" | "events"> &
  Pick<Stores, "users" | "directoryStores"> &
  Pick<Reports, "count">;

/** What sign-in pages ask, also before anybody is signed in. */
export function createLogin({ invokeShell, preference }: ServiceHost, parts: Parts) {
  // `getCorpListFromCGI` below is the method that the signed-in CorpManager leaves out of its
  // contract. It hands on the server's reply without storing it, and works without a company id.
  const { account, rest } = parts;
  // Built first, because the login manager is given this instance.
  const reports = new LoginReports({ ...parts, invokeShell, preference });
  return {
    LoginManager: new LoginManager({ ...parts, invokeShell, preference, reports }),
    loginAccount: account,
    CorpManager: { getCorpListFromCGI: (corpid = "") => fetchBrief(rest, { corpid }) },
    ActiveHalyxManager: {
      // The request carries the id as text, so `corpid` is converted. `name` may be left out and
      // is then sent as undefined.
      activeHalyx: ({ corpid, vid, name }: CorpMember & { readonly name?: string }) =>
        diskmng.active(rest, new Vorlix_ActiveReq({ func: Vorlix_ActiveFunc.kActiveHalyx, corpid: String(corpid), vid, name })),
    },
  };
}
