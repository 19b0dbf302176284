/*
 * Opens the member dialog of a space once contacts can be shown, and keeps hold of it until it
 * closes.
 */
import { defineAsyncComponent, onScopeDispose } from "vue";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import type { Opened, PropsOf } from "@/renderer/components/overlay/stage";
import type Dialog from "@/renderer/spaces/SpaceMemberManageDialog.vue";
import { useStore } from "@/renderer/platform/useStore";

const SpaceMemberManageDialog: typeof Dialog = defineAsyncComponent(
  () => import("@/renderer/spaces/SpaceMemberManageDialog.vue"),
);

/** Shows who is in a space. There is one such dialog at a time, whoever asks for it. */
export function useSpaceMemberDialog({ refeshContactData }: { readonly refeshContactData: () => void }) {
  const store = useStore();
  const { alert } = useMessages();
  const { openDialog } = useDialogs();
  let opened: Opened | undefined;
  // Leaving the scope takes an open dialog along.
  onScopeDispose(() => opened?.close());

  async function showSpaceMembers(options: PropsOf<typeof Dialog>): Promise<void> {
    const { config, contact } = store.state;
    if (!config.isSupportContactByHalyx && !contact.contactDataReady) {
      await alert({ message: "通讯录正在拉取中，请稍后重试", confirmButtonText: "确定" });
      // Contacts are fetched anew after the notice is closed; the member then has to ask again.
      return refeshContactData();
    }
    // Nothing is awaited between this check and the assignment below, so two quick requests cannot
    // open two dialogs.
    if (opened) return;
    const dialog = openDialog(SpaceMemberManageDialog, options);
    opened = dialog;
    await dialog.closed;
    opened = undefined;
  }
  return { showSpaceMembers };
}
