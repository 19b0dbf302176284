import type { InvokeShell } from "@/node/lib/invoke";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import { ConfigManager } from "@/node/service/config/ConfigManager";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import { P2PClient } from "@/node/service/peers/P2PClient";
import type { P2PManager } from "@/node/service/peers/P2PManager";
import { peerTimes, type PeerTimes } from "@/node/service/peers/P2PRequest";
import { PeerCalls } from "@/node/service/peers/PeerCalls";
import type { StorageParts } from "@/node/service/peers/StoredChunks";
import { ContentThread } from "@/node/service/transfer/download/ContentThread";

type Parts = Omit<StorageParts, "thread"> & {
  readonly local: LocalFiles;
  readonly reports: Pick<ReportManager, "oss">;
  readonly invokeShell: InvokeShell;
  readonly peerTimes?: PeerTimes;
};

/** Colleagues' machines, for one sign-in. Ends after the transfers do. */
export function createPeers(signIn: SignIn, manager: P2PManager, parts: Parts): P2PClient {
  const thread = new ContentThread();
  signIn.onEnd(() => thread.close());
  const { local, reports, invokeShell, peerTimes: times = peerTimes } = parts;
  const { corpId: CropID, signal, tables } = signIn;
  const client = new P2PClient({
    ...local,
    manager,
    signal,
    times,
    calls: new PeerCalls(manager.server.fixedHost, times),
    storage: { ...parts, thread },
    files: tables.files,
    getConfig: () => new ConfigManager(signIn, invokeShell).getConfig(),
    report: (itemname) => reports.oss({ itemname, CropID }, { biz: "file" }),
  });
  client.shouldP2PDownload(); // asks
  return client;
}
