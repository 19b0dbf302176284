/*
 * Serves two kinds of shell events that share the message boxes and the clean-up of timers. Failed
 * transfers go through a gate that lets one alert out and then stays shut until ten seconds have
 * passed without another such failure. Conflicts are handled as they come: a notification off
 * Windows, then a question, then perhaps a delayed jump to the member's own version.
 */
import { onScopeDispose } from "vue";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import type { ConflictFile } from "@/common/constants/windowMessages";
import { lumiq } from "@/common/lumiq";
import { useMessages } from "@/renderer/components/overlay/overlays";
import type { PageContext } from "@/renderer/files/pageContext";
import { useI18n } from "@/renderer/i18n/i18n";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** By the code of the failed transfer. */
const fullAlerts: ReadonlyMap<number, { readonly title: string; readonly message: string }> = new Map([
  [
    UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP,
    {
      title: "操作失败",
      message: "当前企业容量使用已达上限，联系企业管理员（一般为公司IT或行政负责人）付费扩容后可继续操作",
    },
  ],
  [
    UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON,
    {
      title: "操作失败",
      message:
        "你上传的文件容量已达企业管理员分配上限，删除部分文件或联系企业管理员（一般为公司IT或行政负责人）分配更多容量后可继续操作",
    },
  ],
  [
    UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY,
    { title: "上传失败", message: "Nimbra文件所在的系统磁盘容量已满，释放磁盘容量后可继续上传" },
  ],
  [
    DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL,
    { title: "磁盘空间不足", message: "电脑磁盘空间不足，可能引起程序运行错误，请尝试清理磁盘空间" },
  ],
]);
const quietMs = 10_000;
const jumpDelayMs = 800;

/** Tells the member why nothing more goes up or comes down, and of edits that collided with a colleague's. */
export function useTransferAlerts(page: PageContext): void {
  const { Api, EventsCenter, Logic } = usePlatform();
  const messages = useMessages();
  const { translate } = useI18n();

  // Together with `quietTimer` this makes three states: false is open, true without a timer is an
  // alert still pending, true with a timer is the quiet time after it.
  let spaceFullAlertShown = false;
  let quietTimer: ReturnType<typeof setTimeout> | undefined;
  const timers = new Set<ReturnType<typeof setTimeout>>();
  // Neither a jump nor the reopening of the gate may run once the scope has ended.
  onScopeDispose(() => {
    timers.forEach(clearTimeout);
    clearTimeout(quietTimer);
  });

  /** One for a whole folder of files that find no room, however long they go on failing. */
  async function showSpaceFullAlert(code: number): Promise<void> {
    const texts = fullAlerts.get(code);
    // A code without texts leaves the gate as it is: it neither shows an alert nor prolongs the
    // quiet.
    if (!texts) return;
    if (spaceFullAlertShown) {
      // Only a running wait is prolonged. If the last failure comes 9 s into it, the gate opens at
      // 19 s instead of 10 s.
      if (quietTimer !== undefined) keepQuiet();
      return;
    }
    // Must come before the await: a folder's failures arrive in one loop that does not wait, and
    // the second has to find the gate shut.
    spaceFullAlertShown = true;
    await messages.alert({ ...texts, confirmButtonText: "确认" });
    keepQuiet();
  }
  function keepQuiet(): void {
    clearTimeout(quietTimer);
    quietTimer = setTimeout(() => {
      spaceFullAlertShown = false;
      // Brings back the state without a timer, so that failures during the next alert cannot start
      // its quiet time while it is pending.
      quietTimer = undefined;
    }, quietMs);
  }
  useShellEvent(EventsCenter.missionError, (_event, missions) => {
    // Looks at every mission of the event, since the first may have failed for a reason that has
    // no texts here.
    for (const { transmitErrorCode } of missions) void showSpaceFullAlert(transmitErrorCode);
  });

  const report = (itemname: string): void => void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid }, { biz: "conflict" });

  function notifyOnMac(other: ConflictFile, jump: () => void): void {
    const title = translate("{x}的文件修改与你产生冲突", { x: other.update_name });
    new Notification(title, { body: other.name }).addEventListener("click", () => {
      report("conflict_warn_click");
      jump();
    });
  }

  async function handleMissionConflict(other: ConflictFile, own: ConflictFile): Promise<void> {
    // Made before anything is shown, so that the notification and the question lead to the same
    // place, that of `own`.
    const jump = (): void => page.jumpToFilePos({ id: own.file_id, parentId: own.father_id, topId: own.space_id });
    if (!Logic.isWindows()) notifyOnMac(other, jump);
    lumiq.onEvent("conflict_window_expouse");
    report("conflict_window_expouse");
    const answer = await messages.confirm({
      size: "big",
      title: "文件冲突",
      message: translate('对"{x}"的修改与{y}产生冲突', { x: other.name, y: other.update_name }),
      desc: translate("文件不支持多人同时编辑。由于你与{x}同时编辑，且他先行保存，你修改的版本已上传为冲突版本", {
        x: other.update_name,
      }),
      cancelButtonText: "暂不处理",
      confirmButtonText: "查看文件位置",
    });
    // Putting it off, or any answer but "confirm", counts as seen but not as clicked.
    if (answer !== "confirm") return;
    lumiq.onEvent("conflict_window_click");
    report("conflict_window_click");
    timers.add(setTimeout(jump, jumpDelayMs)); // the box has gone by then
  }
  useShellEvent(EventsCenter.missionConflict, (_event, other, own) => void handleMissionConflict(other, own));
}
