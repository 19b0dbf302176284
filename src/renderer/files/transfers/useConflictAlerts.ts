/*
 * Turns each conflict event from the shell into a question about the two versions, and off Windows
 * into a system notification as well. The questions hang on one promise chain and come one by one,
 * while a notification is shown as soon as its event arrives. Both ways end in the same jump to
 * the member's own version.
 */
import { onScopeDispose } from "vue";
import type { ConflictFile } from "@/common/constants/windowMessages";
import { lumiq } from "@/common/lumiq";
import { useMessages } from "@/renderer/components/overlay/overlays";
import type { FilesView } from "@/renderer/files/filesPage";
import { useI18n } from "@/renderer/i18n/i18n";
import { markDirectionSigns } from "@/renderer/platform/directionSigns";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

const jumpDelayMs = 800;

/** Tells the member of edits that collided with a colleague's. */
export function useConflictAlerts({ jumpToFilePos }: Pick<FilesView, "jumpToFilePos">): void {
  const { Api, EventsCenter, Logic } = usePlatform();
  const messages = useMessages();
  const { translate } = useI18n();

  // Holds the jumps still to come, so that a scope that ends within the 800 ms takes them with it.
  // Clearing one that has already run does nothing.
  const timers = new Set<ReturnType<typeof setTimeout>>();
  onScopeDispose(() => timers.forEach(clearTimeout));

  const report = (itemname: string): void => void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid }, { biz: "conflict" });

  function notifyOnMac(other: ConflictFile, jump: () => void): void {
    // The system draws it, which heeds signs that turn the direction of writing.
    const title = markDirectionSigns(translate("{x}的文件修改与你产生冲突", { x: other.update_name }));
    new Notification(title, { body: markDirectionSigns(other.name) }).addEventListener("click", () => {
      report("conflict_warn_click");
      jump();
    });
  }

  async function ask(other: ConflictFile, jump: () => void): Promise<void> {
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
    // Any other answer ends here: no click is counted and no jump is planned.
    if (answer !== "confirm") return;
    lumiq.onEvent("conflict_window_click");
    report("conflict_window_click");
    timers.add(setTimeout(jump, jumpDelayMs)); // the box has gone by then
  }

  /** After hours without a network there may be dozens: each waits for the one before it. */
  let asking = Promise.resolve();
  useShellEvent(EventsCenter.missionConflict, (_event, other, own) => {
    // The texts name the other version, but the ids here are those of `own`.
    const jump = (): void => jumpToFilePos({ id: own.file_id, parentId: own.father_id, topId: own.space_id });
    if (!Logic.isWindows()) notifyOnMac(other, jump);
    // `ask` returns its promise into the chain, so the next question waits for this answer, though
    // not for the delayed jump.
    asking = asking.then(() => ask(other, jump));
  });
}
