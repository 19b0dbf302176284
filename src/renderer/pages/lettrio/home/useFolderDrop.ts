/*
 * Puts a dropped file into a folder and tells the member how it went. The right to move into the
 * folder's space is asked first; then a file that the member has created goes through Api.move,
 * while another's is added by Api.add2Drive. The number of places of an own file decides only the
 * wording of the tip, not the call. A refusal and a failed request both answer false. After
 * success a pinned file loses its pin, and the answer is true.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { useDrivePlaces } from "@/renderer/pages/lettrio/home/useDrivePlaces";
import { useLettrioWindow } from "@/renderer/pages/lettrio/lettrioWindow";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { translateSpaceName } from "@/renderer/templateFilters";

/** A folder or a whole space. */
export type DropFolder = Pick<UIFileItem, "id" | "topId" | "name">;

/** Puts documents into folders: a member's own moves there, of another's there will be a shortcut. */
export function useFolderDrop() {
  const { Api, Logic } = usePlatform();
  const { pinned } = useLettrioWindow();
  const { mxAuth_getSpaceOperatorAllowOperation } = useFileAuth();
  const drive = useDrivePlaces();
  const { tips } = useMessages();
  const { translate } = useI18n();
  const logger = new Logger("renderer/pages/lettrio/useFolderDrop");

  async function mayMoveInto(spaceId: string): Promise<boolean> {
    const known = await mxAuth_getSpaceOperatorAllowOperation({ spaceId });
    // An empty first answer says nothing about the right, so it is asked again with isLocal false.
    // A first answer that has entries counts as it is, even when the move is not among them.
    const allowed = known.length > 0 ? known : await mxAuth_getSpaceOperatorAllowOperation({ spaceId, isLocal: false });
    return allowed.includes(OperationCodes.kOperation_SpaceObjMove);
  }

  /** From there it goes when it lies in another folder. One of several places stays. */
  async function hasOnePlace(file: UIFileItem): Promise<boolean> {
    const places = (await drive.askDrivePlaces(file.doc_id)) ?? [];
    // Zero known places leads to the search: with [] from the first and one entry from the second
    // the answer is true. Two known places answer false without a search.
    return (places.length || (await drive.findDrivePlaces(file)).length) === 1;
  }

  /** Answers whether it lies there now. Either way the member has been told. */
  return async function putInto(file: UIFileItem, folder: DropFolder): Promise<boolean> {
    const { corpid: corpId, vid } = Logic.getCorpInfo();
    const place = { x: translateSpaceName(folder.name, translate) };
    const told = { type: "success", top: "100px" } as const;
    try {
      if (!(await mayMoveInto(folder.topId))) {
        tips({ type: "error", message: "无权限移动文件到该文件夹" });
        return false;
      }
      if (file.creatorVid === vid) {
        // Counted before the move, which changes the very places that are counted. If the count
        // fails, the catch below ends it and nothing has been moved.
        const isMoved = await hasOnePlace(file);
        await Api.move({ fileIdList: [file.id], corpId, destId: folder.id, spaceId: folder.topId });
        tips({ ...told, message: translate(isMoved ? "已移动到{x}" : "已添加到{x}", place) });
      } else {
        const { doc_id: docId, share_code: shareCode } = file;
        await Api.add2Drive({ docId, shareCode, spaceId: folder.topId, fatherId: folder.id });
        tips({ ...told, message: translate("已添加到{x}", place) });
      }
    } catch (error) {
      logger.error("hometopfile move to dir error  errormsg is :", error);
      tips({ type: "error", message: "添加失败" });
      return false;
    }
    // Reached only after success, so a file that was refused or failed keeps its pin.
    if (pinned.isPinned(file)) await pinned.deleteTopFile(file);
    return true;
  };
}
