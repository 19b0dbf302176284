import { useMessages } from "@/renderer/components/overlay/overlays";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const logger = new Logger("/renderer/components/QAContactUs/QAContactUs");
const supportWindow = { width: 1200, height: 600, minWidth: 1200, minHeight: 600, isNeedHalyxUA: true };

/** The ways to the maker's support: a chat for those who run the drive for the others, a page for everybody else. */
export function useSupport() {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const { confirm, toast } = useMessages();

  async function tryTo(open: () => Promise<unknown>): Promise<void> {
    try {
      await open();
    } catch (error) {
      logger.error("the support can't be reached:", error);
      toast({ type: "error", message: "打开失败，请重试" });
    }
  }

  const createChatRoomAndOpenHalyx = (): Promise<void> =>
    tryTo(async () => {
      const { room_id: roomId } = (await Api.getAdminContactUsRoom()) ?? {};
      if (!roomId) throw new Error("there is no chat");
      await Logic.openHalyxChatRoom(roomId);
    });

  /** The first time a chat is made for the company, and its members see it. */
  async function showConfirm(): Promise<void> {
    if (store.state.config.serviceConfig.first_time_create_room) {
      const message = "将通过Halyx，为你创建专属客服群";
      const answer = await confirm({ title: "意见反馈", message, icon: "comment", size: "big", confirmButtonText: "确认" });
      if (answer !== "confirm") return;
    }
    await createChatRoomAndOpenHalyx();
  }

  const openSupportPage = (): Promise<void> =>
    tryTo(async () => {
      const { feedback_url: address } = (await Api.getNormalUserSupportUrl()) ?? {};
      if (!address) throw new Error("there is no page");
      await Logic.openInnerBrowser(address, supportWindow);
    });

  return { showConfirm, createChatRoomAndOpenHalyx, openSupportPage };
}
