/*
 * Runs useSpaceAnnouncement in a test page against a fake server whose state the tests change as
 * they go. openSpace hands out that state, the names of the calls that got through, and
 * changeByColleague, which changes the text and then sends the notice over the bus. Together they
 * check which answer wins, when a text counts as read, and what becomes of a tick that can't be
 * saved.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { shallowRef } from "vue";
import { DriveResult } from "@/common/wire/results";
import { useBus } from "@/renderer/bus/bus";
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import { useSpaceAnnouncement } from "@/renderer/pages/index/announce/useSpaceAnnouncement";
import { openTestPage } from "@/renderer/testPage.fixture";

const recordOf = (text: string) => ({ text, attribs: "", numToAttrib: [] });
/**
 * The base is the text that the member had in view, the record the one to be saved. The cast is
 * needed because only these three fields are filled.
 */
const writtenOn = (base: string, text: string) =>
  ({ base: recordOf(base), record: recordOf(text), summary: text }) as unknown as WrittenDocument;

/** The space "a" of the company "8", whose announcement colleagues can change. */
async function openSpace() {
  const server = { text: "一", isRead: true, isDown: false, refusesWrites: false, held: undefined as Promise<void> | undefined };
  const asked: string[] = [];
  const spaceId = shallowRef("a");
  let shown!: ReturnType<typeof useSpaceAnnouncement>;
  let bus!: ReturnType<typeof useBus>;
  const page = await openTestPage(
    {
      setup() {
        // Both calls need a component's setup, so their results are carried out through the
        // variables above.
        bus = useBus();
        shown = useSpaceAnnouncement(() => spaceId.value);
        return () => null;
      },
    },
    {
      async service(method, [of]) {
        if (!method.startsWith("WhiteBoardManager.")) return undefined;
        // Thrown before the call is noted: "asked" holds only what reached a working server.
        if (server.isDown) throw -1;
        asked.push(method.split(".")[1] ?? "");
        const isHere = (of as { readonly space_id: string }).space_id === "a";
        if (method.endsWith("getwhiteboard")) {
          // Text and wait are taken when the question comes. A held answer therefore brings the
          // old text, even if the server has a new one by then.
          const { text, held } = server;
          await held;
          return { content: isHere ? JSON.stringify({ ...recordOf(text), summary: text }) : "", vid: "7", time: 1 };
        }
        if (method.endsWith("getreadrecord")) return { has_readed: server.isRead };
        if (method.endsWith("setwhiteboard") && server.refusesWrites) throw DriveResult.notAllowed;
        return undefined;
      },
    },
  );
  await flushPromises();
  const changeByColleague = async (text: string): Promise<void> => {
    Object.assign(server, { text, isRead: false });
    const { corpid } = page.platform.Logic.getCorpInfo();
    // The vid must not be the member's own, because useSpaceAnnouncement ignores notices of own
    // changes.
    bus.emit("file_updateAnnouncement", { corp_id: corpid, space_id: "a", vid: "7" });
    await flushPromises();
  };
  return { ...page, server, asked, spaceId, shown, changeByColleague };
}

test("a colleague's change shows in an open strip, which stays open and counts as read", async () => {
  const { shown, asked, changeByColleague } = await openSpace();
  await changeByColleague("二");
  expect(shown.hasReadAnnounce.value).toBe(false);
  shown.toggleShowAnnounceContent(true);
  await changeByColleague("三");
  expect([shown.showAnnounceContent.value, shown.hasReadAnnounce.value]).toEqual([true, true]);
  expect(shown.announcement.value?.summary).toBe("三");
  // One from opening the strip over "二", which was unread, and one from "三" coming in while it was
  // open.
  expect(asked.filter((name) => name === "setreadrecord")).toHaveLength(2);
});

test("the newest text shows, whichever answer comes last", async () => {
  const { shown, server, changeByColleague } = await openSpace();
  // Only a placeholder: the Promise constructor runs its function at once and puts the real
  // resolve here.
  let answer = (): void => {};
  server.held = new Promise((resolve) => (answer = resolve));
  await changeByColleague("二");
  server.held = undefined;
  await changeByColleague("三");
  // The reading of "二" ends after that of "三". It is the second of three, no longer the latest, so
  // load drops it.
  answer();
  await flushPromises();
  expect(shown.announcement.value?.summary).toBe("三");
});

test("a tick in an old view is not saved: the new text shows", async () => {
  const { shown, server, asked } = await openSpace();
  // Changed without a notice, so only the reading that saveTick does before it writes can find
  // out.
  server.text = "二";
  await expect(shown.saveTick(writtenOn("一", "一 x"))).rejects.toThrow();
  expect(shown.announcement.value?.summary).toBe("二");
  expect(asked).not.toContain("setwhiteboard");
});

test("members are told of a tick when it is saved, and not when it has failed", async () => {
  const { shown, server, asked } = await openSpace();
  // The refused write is noted in "asked" all the same. What must be missing is the notice to the
  // others, which comes after a successful write.
  server.refusesWrites = true;
  await expect(shown.saveTick(writtenOn("一", "一 x"))).rejects.toThrow();
  expect(asked).not.toContain("notifywhiteboard");
  server.refusesWrites = false;
  await shown.saveTick(writtenOn("一", "一 x"));
  await flushPromises();
  expect(asked.slice(-2)).toEqual(["setwhiteboard", "notifywhiteboard"]);
});

test("what can't be read is not taken for a space without an announcement", async () => {
  const { shown, server, spaceId } = await openSpace();
  server.isDown = true;
  spaceId.value = "b";
  await flushPromises();
  // Undefined means "not known", as opposed to the empty summary that space "c" gets below.
  expect(shown.announcement.value).toBeUndefined();
  server.isDown = false;
  spaceId.value = "c";
  await flushPromises();
  // The fake gives "c" a vid but no content. Without a summary the vid doesn't make it an
  // announcement.
  expect([shown.announcement.value?.summary, shown.hasAnnounce.value]).toEqual(["", false]);
});
