import { useMessages } from "@/renderer/components/overlay/overlays";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Keys and menus that are open for a while offer what is not allowed: then they have to say so. */
export function useRefusal() {
  const { Api } = usePlatform();
  const { status } = useStore().state;
  const messages = useMessages();
  const isAnsweredFor = (fileId: string): Promise<boolean> =>
    Api.getFileRoleInfo([fileId], { isLocal: false }).then(
      () => true,
      () => false,
    );

  /** Rights that nobody could ask for refuse, too: then the network is what the member has to look after. */
  return async function refuse(fileId: string | undefined, message = "当前权限不可执行此操作"): Promise<void> {
    if (status.onLine && (!fileId || (await isAnsweredFor(fileId)))) messages.tips({ type: "error", message });
    else messages.toast({ type: "error", message: "当前网络不可用，请检查网络" });
  };
}
