/*
 * Connects events from the shell, and two from the bus, to what the main window can do: jump to a
 * place, make a document, reload a list or show a warning. Jumps go through useFileJump, which
 * handles its own failures, so the handlers here neither wait nor catch. Other requests are passed
 * on as bus events to whoever listens there. Two pieces of state hold back repeats: the set of
 * warnings on view and the flag for a document in the making.
 */
import { useRouter } from "vue-router";
import { useBus } from "@/renderer/bus/bus";
import type { BoxOptions } from "@/renderer/components/overlay/messages";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useNewDocuments } from "@/renderer/files/operations/useNewDocuments";
import { useFileJump } from "@/renderer/pages/index/frame/useFileJump";
import { useSchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import { navItemId } from "@/renderer/items/DriveConstants";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useNetworkNote } from "@/renderer/platform/useNetworkNote";

/**
 * What redirect returns is ignored. The space list is fetched before a jump checks its target, so
 * a space that is new to this window is in the list by then.
 */
type Host = {
  readonly redirect: (id: string) => unknown;
  readonly fetchSpaceListByLocal: () => Promise<void>;
};

/** What the shell, other windows and Halyx ask of the main window, or want the member to know. */
export function useShellRequests({ redirect, fetchSpaceListByLocal }: Host): void {
  const { EventsCenter, Logic } = usePlatform();
  const router = useRouter();
  const bus = useBus();
  const { renderUrlSchemaAdpter } = useSchemaAdpter();
  const { alert, toast } = useMessages();
  const tellFailure = useFailureNote();
  const { createWord } = useNewDocuments();
  const { jumpToFilePos, jumpToSpaceFromFileAuthDialog } = useFileJump(fetchSpaceListByLocal);

  /** What is on view already is not said again. */
  const open = new Set<string>();
  // Two boxes count as the same when their JSON is equal, so another title or message gets a box
  // of its own. The key goes once the box is closed, and the same warning can then appear again.
  async function alertOnce(box: BoxOptions): Promise<void> {
    const key = JSON.stringify(box);
    if (open.has(key)) return;
    open.add(key);
    await alert(box);
    open.delete(key);
  }

  // ---- places to show
  useShellEvent(EventsCenter.jumpToFilePosByOtherWindow, (_event, place, action) => jumpToFilePos(place, action));
  useShellEvent(EventsCenter.jumpToSpaceOrFileFromPreview, (_event, place, action) => jumpToFilePos(place, action));
  // A jump from here has no action, so on arrival the window is merely brought to the front. The
  // source travels on in the route's query as "from".
  useShellEvent(EventsCenter.jumpToSpaceOrFileFromHalyx, (_event, place) => jumpToFilePos(place, undefined, "fromHalyx"));
  useShellEvent(EventsCenter.jumpToSpaceFromFileAuthDialog, (_event, space, action) =>
    jumpToSpaceFromFileAuthDialog(space, action),
  );
  useShellEvent(EventsCenter.jumpToHomepage, () => {
    void Logic.focusMainWindow();
    redirect(navItemId.recent);
  });
  bus.on("jumpToFilePos", (place) => jumpToFilePos(place));
  bus.on("jumpToSpaceByAnnouncement", (space) => jumpToFilePos(space));
  // Whoever has chosen it in the left bar sees how it stands there. On view already it shows by itself.
  useShellEvent(EventsCenter.updateWhiteBoard, (_event, { curSpaceId: topId, isFromLeftBar }) => {
    // The event comes back to the listener above, which does the jump, so whoever else emits it
    // takes the same way.
    if (isFromLeftBar && router.currentRoute.value.params["id"] !== topId) bus.emit("jumpToSpaceByAnnouncement", { topId });
  });
  useShellEvent(EventsCenter.schemaOpenLettrioListPage, () => void Logic.showLettrioMainWindow().catch(tellFailure));
  /** A double click on a link makes one. */
  let isMaking = false;
  useShellEvent(EventsCenter.schemaCreateLettrio, async () => {
    if (isMaking) return;
    // Set before the first await, so a second event that comes while the document is being made
    // finds it true and is dropped.
    isMaking = true;
    try {
      // A falsy answer and a thrown error are separate ways to fail, and both are told to the
      // member.
      if (!(await createWord())) toast({ type: "error", message: "新建失败" });
    } catch (error) {
      tellFailure(error);
    } finally {
      // Reset after a failure too, or no later request would make a document until the window is
      // loaded anew.
      isMaking = false;
    }
  });
  useShellEvent(EventsCenter.windowUrlAdpter, (_event, url, face) => void renderUrlSchemaAdpter.handle(url, face));

  // ---- news for what is on view
  useShellEvent(EventsCenter.receiveRecentNoticeInfo, () => {
    // On other pages the news is dropped, as the file list on view there is not the recent one.
    if (router.currentRoute.value.name === "recent") bus.emit("file_reloadFilelist");
  });
  useShellEvent(EventsCenter.receiveAuthFlagChange, (_event, detail) => bus.emit("leftbar_authFlagChange", detail));
  useShellEvent(EventsCenter.changeDocDefaultPathHandler, () => bus.emit("leftbar_getCorpSetting"));

  // ---- warnings
  useShellEvent(EventsCenter.showErrorMessageFromMainProcess, (_event, title, message) => void alertOnce({ title, message }));
  useShellEvent(
    EventsCenter.jumpToNimbraHomepageFromOtherAccount,
    () =>
      void alertOnce({
        title: "提示",
        message: "当前已打开非本账号的Nimbra，请关闭后再打开",
        desc: "",
        confirmButtonText: "确认",
      }),
  );
  useNetworkNote();
}
