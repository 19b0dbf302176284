/*
 * Sends fixed requests to Halyx so that its forward and contact dialogs can be opened by hand.
 */
import { forwardTrial } from "@/common/packageFacts";
import type { FilesActions } from "@/renderer/files/filesPage";
import { usePlatform } from "@/renderer/platform/platform";

const forwardDialog = {
  ...forwardTrial,
  menuType: 2,
  positionX: 1800,
  positionY: 125,
  from: "headerbar",
  title: "无标题文档",
  docType: 0,
  platformType: 3,
};

/** Shows developers the dialogs of Halyx. */
export function useHalyxTrials() {
  const { AppIPC } = usePlatform();
  // Only builds the action; nothing is sent until the returned function is called. That function
  // resolves even when the request fails, so callers cannot tell the difference.
  const ask = (name: `halyx/${string}`, fields: object) => async (): Promise<void> => {
    await AppIPC.request(name, fields).catch(() => {}); // logged there
  };
  return {
    debugForwardDialogMixinOperation: ask("halyx/debugForwardDialogMixinOperation", forwardDialog),
    debugMentionMixinOperation: ask("halyx/selectContacts", {}),
  } satisfies Partial<FilesActions>;
}
