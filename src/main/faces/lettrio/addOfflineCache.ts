/*
 * Ties the files kept on the disk to the network of the documents' session, adds a switch for them
 * to the debug menu and hands back the function that empties them.
 */
import { join } from "node:path";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { LettrioNetworkInterceptController } from "@/main/faces/lettrio/LettrioNetworkInterceptController";
import { OfflineFiles } from "@/main/faces/lettrio/OfflineFiles";
import type { Shell } from "@/main/shell/index";

/** Answers what empties it. */
export function addOfflineCache({ account, debug, desktop, offlineState }: Shell, onTemplatesGone: () => void): () => void {
  const files = new OfflineFiles(join(desktop.app.path("userData"), LETTRIO_TYPE.OFFLINE_DIR_PATH));
  new LettrioNetworkInterceptController({
    session: desktop.sessions.named(LETTRIO_TYPE.SESSION_PARTITION),
    files,
    offlineState,
    // A `vid` of 22 and a `corpId` of 11 give "22_11". Without both there is no member, and
    // cachedPathOf has no place for pictures.
    getMember: () => (account.corpId && account.vid ? `${account.vid}_${account.corpId}` : undefined),
    onTemplatesGone,
  });
  debug.addItems(() => [
    {
      label: "文档离线缓存",
      type: "checkbox",
      checked: offlineState.docOfflineSwitchON,
      click: ({ checked }) => void offlineState.updateSwitchOn(checked === true, false),
    },
  ]);
  // Without a path, answers still waiting to be written are dropped as well.
  return () => void files.remove();
}
