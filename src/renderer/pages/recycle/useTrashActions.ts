/*
 * Carries out restoring and final deletion in the recycle bin, from the question to the member up
 * to the message on failure. Both run through one shared lock, so neither starts while the other
 * is asking or waiting. After a success the files are taken from the list directly; where the
 * outcome is partial or unknown, the list is loaded anew. A refusal for lack of rights also brings
 * the stored right of the space up to date.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { NimbraCGIError } from "@/common/constants/MissionErrorCode";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { DriveResult } from "@/common/wire/results";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { useSpaceAuth } from "@/renderer/permissions/useSpaceAuth";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { translateSpaceName } from "@/renderer/templateFilters";

type Files = readonly UIFileItem[];
type Trash = { readonly load: () => Promise<void>; readonly remove: (files: Files) => void };

/** The server is still deleting the last ones by then. */
const pauseMs = 1_000;

/**
 * Codes with a text of their own. For others the message of the calling action is shown.
 */
const reasons: ReadonlyMap<number, string> = new Map([
  [DriveResult.noSuchFile, "回收站不存在该文件"],
  [NimbraCGIError.CORP_CAPACITY_FULL, "当前企业空间容量使用已达上限，联系企业管理员扩容后可继续操作"],
  [NimbraCGIError.PERSONAL_CAPACITY_FULL, "你上传的文件容量已达管理员分配上限，删除部分文件或联系企业管理员扩容后可继续操作"],
]);
/**
 * An error without a code, such as "nobody has answered", counts as 0 and so gets the general
 * message.
 */
const codeOf = (error: unknown): number => (error as { readonly code?: number }).code ?? 0;

/** Gives files back, or deletes them for good. */
export function useTrashActions({ load, remove }: Trash) {
  const { Api, Logic } = usePlatform();
  const { translate } = useI18n();
  const { alert, confirm, toast } = useMessages();
  const { mx_getOperatorAuth, mx_hasAuthToActionByAuth } = useSpaceAuth();
  const store = useStore();
  const logger = new Logger("renderer/recycle/useTrashActions");

  const tell = (message: string): void => void toast({ type: "error", message });
  const report = (itemname: string): void => void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid }, { biz: "file" });

  /** One press, one request. */
  let isBusy = false;
  // Wraps an action so that it is dropped, not queued, while another runs. The lock is held
  // through the dialogs too, and finally frees it even when the action throws.
  const once =
    (act: (files: Files) => Promise<void>) =>
    async (files: Files): Promise<void> => {
      if (isBusy || files.length === 0) return;
      isBusy = true;
      try {
        await act(files);
      } finally {
        isBusy = false;
      }
    };

  /** What the window believed of the member's right was wrong. */
  async function refreshRight({ topId: spaceId }: UIFileItem): Promise<void> {
    // If the right can't be read, the stored one is left as it is.
    const operatorAuth = await Api.getOperatorAuthBySpaceId(spaceId).catch(() => undefined); // logged by the client
    if (operatorAuth !== undefined)
      store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId, attrs: { operatorAuth } } });
  }

  function tellFailure(error: unknown, file: UIFileItem, message: string): void {
    logger.error("the recycle bin refuses:", error);
    // The file is gone from the bin either way, so its row goes too, although the action failed.
    if (codeOf(error) === DriveResult.noSuchFile) remove([file]);
    if (codeOf(error) === ErrorCode.OutcomeUnknown) void load(); // it shows whether it was done
    // Some errors have been shown to the member already; a second message would only repeat them.
    if (!isTold(error)) tell(reasons.get(codeOf(error)) ?? message);
  }

  // Works in two stages: first it asks where the file will go and has that confirmed, then it
  // restores. Only one file at a time is accepted.
  const restore = once(async ([file, ...others]) => {
    if (!file) return;
    if (others.length > 0) return tell("暂不支持批量恢复");
    try {
      const place = await Api.getRestorePathInRecycle({ id: file.id });
      if (!place) throw new Error("nobody has answered");
      // An empty path means that only the name of the space can be shown.
      const target = translateSpaceName(place.restore_path || file.roomName, translate);
      const desc = place.father_delete ? "原所在文件夹已被删除，文件将恢复至 {x} 的根文件夹" : "文件将被恢复至 {x}";
      const question = { title: "恢复文件", message: "确认恢复文件？", desc: translate(desc, { x: target }) };
      // Any answer but "confirm" ends it here, before anything was changed.
      if ((await confirm({ ...question, confirmButtonText: "恢复" })) !== "confirm") return;
    } catch (error) {
      // A missing right shows as early as the question for the path. It gets a dialog in place of
      // a toast, and the stored right is read again.
      if (codeOf(error) !== DriveResult.notAllowed) return tellFailure(error, file, "恢复文件失败，请重试");
      await alert({ message: "操作失败", desc: "你当前没权限彻底恢复该文件", confirmButtonText: "确认" });
      return refreshRight(file);
    }
    try {
      await Api.restoreDirectoryOrFileInRecycle({ id: file.id });
      report("file_operate_recover");
      remove([file]);
    } catch (error) {
      tellFailure(error, file, "恢复文件失败，请重试");
    }
  });

  // Takes all rows away at once, then loads the list if the server did less than asked, which
  // brings back what is still there.
  async function deleteSeveral(files: Files): Promise<void> {
    try {
      const done = await Api.deleteDirectoryOrFileInRecycle({ file_ids: files.map(({ id }) => id) });
      if (!done) throw new Error("nobody has answered");
      report("file_operate_clear");
      remove(files);
      // With 3 asked for, 2 affected and 1 without a right, it is partly done and the right is
      // named as the reason. With 2 of 3 and no missing right, the third was no longer in the bin.
      const isPartly = done.no_auth_cnt > 0 || done.affected !== done.req_cnt;
      if (isPartly) tell(done.no_auth_cnt > 0 ? "部分文件没有权限彻底删除" : "部分文件已不存在回收站");
      if (isPartly) await load();
    } catch (error) {
      logger.error("several files could not be deleted for good:", error);
      if (!isTold(error)) tell("删除失败，请重试");
      // Loading at once could still list files that are about to go.
      if (codeOf(error) === ErrorCode.eVLErrDiskCargonSvrFail) await new Promise((resolve) => setTimeout(resolve, pauseMs));
      await load();
    }
  }

  async function deleteOne(file: UIFileItem): Promise<void> {
    try {
      const done = await Api.deleteDirectoryOrFileInRecycle({ id: file.id });
      if (!done) throw new Error("nobody has answered");
      report("file_operate_clear");
      // A missing right comes as a count in a successful answer, not as an error. Then the row
      // stays, and the dialog after the try block tells why.
      if (done.no_auth_cnt === 0) return remove([file]);
    } catch (error) {
      return tellFailure(error, file, "删除失败，请重试");
    }
    await alert({ title: "操作失败", message: "你当前没权限彻底删除该文件", confirmButtonText: "确认" });
    await refreshRight(file);
  }

  const deleteCompletely = once(async (files) => {
    const answer = await confirm({
      title: "彻底删除文件",
      message: "彻底删除后，文件将不再存在，该操作不可恢复",
      confirmButtonText: "彻底删除",
      isDangerous: true,
    });
    const [file, ...others] = files;
    // One file and several take different requests, and their failures are told differently.
    if (answer === "confirm" && file) await (others.length > 0 ? deleteSeveral(files) : deleteOne(file));
  });

  return {
    restore,
    deleteCompletely,
    /** Only the server knows of several files, and of those from a space that is not listed here. */
    async mayAct(action: "restore" | "deleteCompletely", [file, ...others]: Files): Promise<boolean> {
      // No file gives false. Several give true without a question, and the server decides on each
      // when the action is sent.
      if (!file || others.length > 0) return file !== undefined;
      const level = await mx_getOperatorAuth({ spaceId: file.topId }).catch(() => undefined); // logged by the client
      // If the level can't be found out, the action is offered all the same, and a refusal is told
      // when it comes.
      return level === undefined || mx_hasAuthToActionByAuth(action, level);
    },
  };
}
