/*
 * Translates the notices that arrive from the shell into bus events for the window, or into a
 * sign-out. A notice's text is parsed first, then its type picks the branch. Changes to spaces and
 * members wait for a timer, except when the member has left a space themselves; the other kinds
 * act at once. Timers still pending share one set, which is cleared when the scope ends.
 */
import { onScopeDispose } from "vue";
import type { Notice } from "@/common/constants/windowMessages";
import { NoticeType } from "@/common/wire/notices";
import { useBus } from "@/renderer/bus/bus";
import type { BusEvents } from "@/renderer/bus/busEvents";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

type Detail = Readonly<Record<string, unknown>>;
type SpaceAction = Parameters<BusEvents["leftbar_updateNoticeSpaceChange"]>[0]["action"];

/** The server tells of a change a moment before its lists have it. */
const settleMs = 1000;

/**
 * The keys count as unknown so that a parsed, unchecked type can be looked up as it is. A type
 * without an entry gives undefined and goes on to the later branches.
 */
const spaceActions: ReadonlyMap<unknown, SpaceAction> = new Map([
  [NoticeType.spaceAdded, "add"],
  [NoticeType.spaceDisbanded, "delete"],
  [NoticeType.spaceTakenAway, "delete"],
  [NoticeType.spaceRenamed, "rename"],
  [NoticeType.spacePinned, "setTop"],
  [NoticeType.spaceUnpinned, "unSetTop"],
]);
const memberChanges: readonly unknown[] = [
  NoticeType.spaceMembersAdded,
  NoticeType.spaceRightsChanged,
  NoticeType.spaceHandedOver,
];

/**
 * The text {"type":7,"msg_detail":{"a":1}} gives type 7 and info {"a":1}. Broken JSON, and a bare
 * null, which throws at the destructuring, both end in an empty info without a type.
 */
function readDetail({ msg_detail }: Notice): { readonly type?: unknown; readonly info: Detail } {
  try {
    const { type, msg_detail: info } = JSON.parse(msg_detail) as { readonly type?: unknown; readonly msg_detail?: Detail };
    return { type, info: info ?? {} };
  } catch {
    return { info: {} };
  }
}

/** Tells the parts of the window what colleagues, and the member elsewhere, have changed about spaces and company. */
export function useNotices(): void {
  const { EventsCenter, Logic } = usePlatform();
  const bus = useBus();
  const timers = new Set<ReturnType<typeof setTimeout>>();
  onScopeDispose(() => timers.forEach(clearTimeout));

  function soon(act: () => void): void {
    const timer = setTimeout(() => {
      // A timer that has fired leaves the set, so the set holds just those that can still be
      // cleared.
      timers.delete(timer);
      act();
    }, settleMs);
    timers.add(timer);
  }

  useShellEvent(EventsCenter.receiveNotice, (_event, roomId, _newCount, notice) => {
    const { type, info } = readDetail(notice);
    const changeSpace = (action: SpaceAction): void => bus.emit("leftbar_updateNoticeSpaceChange", { action, roomId, info });
    const changeMembers = (): void => bus.emit("leftbar_updateNoticeAuthChange", { roomId, info });

    const action = spaceActions.get(type);
    if (action) soon(() => changeSpace(action));
    else if (memberChanges.includes(type)) soon(changeMembers);
    else if (type === NoticeType.spaceMemberLeft) {
      // Both ids become text first, so 12 and "12" name the same member.
      if (String(info["oper_vid"]) === String(Logic.getCorpInfo().vid)) changeSpace("delete");
      else soon(changeMembers);
    } else if (type === NoticeType.addressBookChanged) bus.emit("leftbar_syncAddressBook");
    else if (type === NoticeType.halyxNeeded) bus.emit("leftbar_showDownloadHalyx");
    else if (type === NoticeType.signedOut) Logic.loginOut().catch(() => {}); // logged by the client
    else if (type === NoticeType.announcementChanged) bus.emit("file_updateAnnouncement", info["msg_whiteboard"]);
  });
}
