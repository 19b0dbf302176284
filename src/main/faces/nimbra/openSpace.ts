import { Logger } from "@/common/logsink";
import { broadcast } from "@/main/windows/broadcast";
import type { Shell } from "@/main/shell/index";

/** A folder or file of the space is named or left empty. */
export type SpacePlace = Readonly<Record<"corpId" | "spaceId" | "folderId" | "fileId", string>>;

const log = new Logger("openSpace");

/** Leads the member to a place that somebody else has named, or says why that can't be. Of several, the last one counts. */
export async function openSpace(shell: Shell, { corpId, spaceId, folderId, fileId }: SpacePlace): Promise<void> {
  const { desktop, driveWindows, events, invoke } = shell;
  events.emit("place_wanted");
  let isWanted = true;
  const stopListening = events.once("place_wanted", () => void (isWanted = false));
  const fail = (message: string): void => {
    if (driveWindows.getInstanceMainWindow()) driveWindows.openMainWindow();
    broadcast(desktop, "showErrorMessageFromMainProcess", "打开空间失败", message);
  };
  try {
    const answer = await invoke("RoomManager.checkCorpIdAndRoomIdIsValid", corpId, spaceId);
    if (!isWanted) return;
    if (answer?.isValid) {
      await driveWindows.getOrOpenMainWindow();
      if (isWanted)
        broadcast(desktop, "jumpToSpaceOrFileFromHalyx", { corpid: corpId, topId: spaceId, id: fileId, folderid: folderId });
    } else if (answer?.showMessage) fail(answer.message);
  } catch (error) {
    log.error("openSpace fail", error);
    if (isWanted) fail("业务异常，请稍后重试");
  } finally {
    stopListening();
  }
}
