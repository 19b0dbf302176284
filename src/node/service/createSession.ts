/*
 * Wires the account, the keeping of its session and the requests to the drive server. Each object
 * is built from the ones before it, and calls in the other direction go through callbacks: `rest`
 * turns to the keeper for a renewal and reports certificate errors as an event.
 */
import type { ServiceHost } from "@/node/service/ServiceHost";
import type { Stores } from "@/node/service/createStores";
import { PathDamon } from "@/node/service/login/PathDamon";
import { LifeCycler } from "@/node/service/lifecycler/LifeCycler";
import { LoginAccount } from "@/node/service/login/LoginAccount";
import { SessionKeeper } from "@/node/service/login/SessionKeeper";
import { SessionOpener } from "@/node/service/login/SessionOpener";
import type { Network } from "@/node/service/createNetwork";
import { createUserAgent } from "@/node/service/rest/createUserAgent";
import { RestManager } from "@/node/service/rest/RestManager";

export type Session = ReturnType<typeof createSession>;

/** The account, and requests to the drive server that carry its session and renew it. */
export function createSession({ invokeShell, preference }: ServiceHost, { users }: Pick<Stores, "users">, network: Network) {
  const { events, standAlone } = network;
  const lifeCycler = new LifeCycler(new PathDamon(users), preference);
  const account = new LoginAccount(users, invokeShell, (vlUin) => lifeCycler.onLoginSuccessBeforeSaveCookie(vlUin));
  const opener = new SessionOpener(account, events);
  const keeper = new SessionKeeper({ account, opener, invokeShell, standAlone, events });
  // `network` is spread first, so the entries below would replace any of the same name.
  const rest = new RestManager({
    ...network,
    account,
    invokeShell,
    // The keeper exists before `rest` does, so it receives the client with each call and not at
    // its construction.
    renewSession: (client, hasTokenFailed) => keeper.renew(client, hasTokenFailed),
    getUserAgent: createUserAgent(invokeShell, standAlone),
    // `createReports` listens for this event. A direct call is not possible here, as the reports
    // are themselves built on `rest`.
    onCertificateError: () => events.emit("CERTIFICATE_ERROR"),
  });
  return { lifeCycler, account, opener, keeper, rest };
}
