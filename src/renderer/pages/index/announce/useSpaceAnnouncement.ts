import { computed, shallowRef, watch } from "vue";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { isOutdated } from "@/renderer/editor/storedDocument";
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useRetries } from "@/renderer/platform/useRetries";
import { announcementOf, useAnnouncements, type Announcement } from "@/renderer/spaces/useAnnouncements";

type Change = Readonly<Partial<Record<"corp_id" | "space_id" | "vid", string | number>>>;

/** The announcement of the space on view, and whether the member has read it. */
export function useSpaceAnnouncement(spaceId: () => string) {
  const { Api, Logic, EventsCenter } = usePlatform();
  const bus = useBus();
  const { toast } = useMessages();
  const tellFailure = useFailureNote();
  const { read, write } = useAnnouncements();

  /** Nothing until it is known. */
  const announcement = shallowRef<Announcement>();
  const hasAnnounce = computed(() => Boolean(announcement.value?.summary && announcement.value.vid));
  const hasReadAnnounce = shallowRef(true);
  const showAnnounceContent = shallowRef(false);
  const hasFailed = shallowRef(false);

  function markRead(): void {
    if (hasReadAnnounce.value) return;
    hasReadAnnounce.value = true;
    Api.setreadrecord(announcementOf(spaceId())).catch(() => {}); // logged there; it shows as unread the next time
  }

  /** What is open stays so, and counts as read. */
  function take(next: Announcement, isRead: boolean): void {
    announcement.value = next;
    hasReadAnnounce.value = isRead;
    if (!hasAnnounce.value) showAnnounceContent.value = false;
    if (showAnnounceContent.value) markRead();
  }

  /** Of changes in quick succession the last answer need not be the newest. */
  let readings = 0;
  async function load(): Promise<void> {
    const reading = ++readings;
    const of = announcementOf(spaceId());
    try {
      const [next, record] = await Promise.all([read(of.space_id), Api.getreadrecord(of)]);
      if (reading !== readings) return;
      take(next, record?.has_readed ?? true);
      hasFailed.value = false;
    } catch {
      if (reading === readings) hasFailed.value = true; // logged there
    }
  }
  watch(
    spaceId,
    () => {
      announcement.value = undefined;
      hasReadAnnounce.value = true;
      showAnnounceContent.value = false;
      hasFailed.value = false;
      void load();
    },
    { immediate: true },
  );
  useRetries(() => hasFailed.value, load);
  useShellEvent(EventsCenter.noticesConnected, load); // changes may have gone unheard
  useShellEvent(EventsCenter.updateWhiteBoard, (_event, { curSpaceId }) => void (curSpaceId === spaceId() && load()));
  bus.on("file_updateAnnouncement", (change) => {
    const { corp_id, space_id, vid } = (change ?? {}) as Change;
    const own = Logic.getCorpInfo();
    if (String(vid) === String(own.vid) || String(corp_id) !== String(own.corpid) || space_id !== spaceId()) return;
    void load();
  });

  return {
    announcement,
    hasAnnounce,
    hasReadAnnounce,
    showAnnounceContent,

    toggleShowAnnounceContent(isShown: boolean): void {
      showAnnounceContent.value = isShown;
      if (isShown) markRead();
      void Api.oss({ itemname: isShown ? "space_notice_expand" : "space_notice_collapse" }, { biz: "whiteBoard" });
    },

    /** With the box that was ticked. Over a text that has changed meanwhile nothing is saved: that one shows. */
    async saveTick(written: WrittenDocument): Promise<void> {
      const id = spaceId();
      try {
        const latest = await read(id);
        if (isOutdated(written, latest.record)) {
          if (id === spaceId()) take(latest, true);
          throw new OutdatedError();
        }
        await write(id, written);
      } catch (error) {
        if (error instanceof OutdatedError) toast({ type: "none", message: "公告已被更新" });
        else tellFailure(error);
        if ((error as { readonly code?: number }).code === ErrorCode.OutcomeUnknown) void load(); // it shows whether the tick is there
        throw error;
      }
      Api.notifywhiteboard(announcementOf(id)).catch(() => {}); // logged there; others see it when they come back
      if (id !== spaceId()) return;
      const { record, summary } = written;
      take({ record, summary, vid: String(Logic.getCorpInfo().vid), time: Math.floor(Date.now() / 1000) }, true);
    },
  };
}

/** A colleague has written meanwhile. */
class OutdatedError extends Error {}
