/*
 * Builds the parts that serve online documents and joins them for one sign-in. The preload gets
 * the session, the store and a rest manager of its own, and DocManager gets the session and the
 * preload. The same store goes to the preload and back to the caller, so both work through one
 * opening of its folder.
 */
import type { HttpRoad } from "@/common/node/HttpRoad";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { DocManager, type DocumentFiles } from "@/node/service/document/DocManager";
import { DocumentPreload } from "@/node/service/document/DocumentPreload";
import { DocumentSession } from "@/node/service/document/DocumentSession";
import { LettrioLevelDB } from "@/node/service/document/LettrioLevelDB";
import { LettrioRestManager } from "@/node/service/document/LettrioRestManager";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ServiceHost } from "@/node/service/ServiceHost";

type Needs = {
  readonly files: DocumentFiles;
  readonly road: Pick<HttpRoad, "read">;
  readonly getServer: () => Promise<AdminServerAddress>;
  /** Of the drive's session as it is now. */
  readonly getSkey: () => string;
};

/** What online documents ask of this process. */
export function createDocumentServices(
  signIn: SignIn,
  { invokeShell, paths }: Pick<ServiceHost, "invokeShell" | "paths">,
  { files, road, getServer, getSkey }: Needs,
) {
  const store = new LettrioLevelDB(signIn, paths.userData);
  const session = new DocumentSession(signIn, getSkey);
  const preload = new DocumentPreload({
    vid: signIn.vid,
    signal: signIn.signal,
    service: new LettrioRestManager(road, getServer, signIn.signal),
    store,
    // Asked for at each use, so the preload doesn't hold on to cookies from the time of building.
    getCookies: () => session.getCookies(),
    isWanted: () => invokeShell("mainService.getDocOfflineSwitch", [], true),
  });
  return { DocManager: new DocManager(signIn, { session, preload, files }), LettrioLevelDB: store };
}
