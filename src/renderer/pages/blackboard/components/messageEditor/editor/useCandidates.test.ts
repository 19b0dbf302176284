/*
 * Opens a board page through the fixture, calls `useCandidates` in its `setup` and reads back the
 * list for a mention. The first test gathers people from a search and from the store and checks
 * their order; the second lets the shell answer that the login is standalone and the service do
 * the searching. Answers come asynchronously, so both wait for the entries before they look
 * closer.
 */
import { expect, test, vi } from "vitest";
import { MsgType } from "@/common/ipc/MsgType";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { useCandidates } from "@/renderer/pages/blackboard/components/messageEditor/editor/useCandidates";

test("whoever is from here comes before strangers of the same name", async () => {
  let candidates!: ReturnType<typeof useCandidates>;
  const setup = () => {
    const trigger = () => ({ kind: "mention" as const, keyword: "谢佳", at: 3, length: 3 });
    candidates = useCandidates(trigger, {
      from: () => "",
      members: () => ["4"],
      commands: () => [],
      translate: (text) => text,
      onCommand() {},
    });
    return () => undefined;
  };
  const named = (vid: string, name = "谢佳") => ({ vid, userId: vid, name });
  await openBoardPage(
    { setup },
    {
      prepare({ store, $utils }) {
        Object.assign($utils, { searchContacts: async () => ({ persons: [named("1"), named("4"), named("2")] }) });
        store.commit("addUserinfos", { 5: named("5", "谢佳琪"), 3: named("3") });
      },
    },
  );
  await vi.waitFor(() => expect(candidates.entries.value[0]).toHaveLength(5));
  // "4" leads as a member of the board, "3" follows from the store, then "1" and "2" in the order
  // of the search. "5" holds the keyword within a longer name, so it goes behind the whole names;
  // "-1" is the address book, a group of its own.
  expect(candidates.entries.value.flat().map((one) => "key" in one && one.key)).toEqual(["4", "3", "1", "2", "5", "-1"]);
});

test("without Halyx the company's directory knows who can be mentioned", async () => {
  let candidates!: ReturnType<typeof useCandidates>;
  const setup = () => {
    const trigger = () => ({ kind: "mention" as const, keyword: "欧阳", at: 3, length: 3 });
    candidates = useCandidates(trigger, {
      from: () => "",
      members: () => [],
      commands: () => [],
      translate: (text) => text,
      onCommand() {},
    });
    return () => undefined;
  };
  await openBoardPage(
    { setup },
    {
      shell: { answers: { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => true } },
      // The answer is built from the keyword, so 欧阳新 in the list shows that the typed word reached
      // the service.
      service: (method, [text]) =>
        method === "PartyManager.searchUsers" ? [{ userId: "8", name: `${String(text)}新`, leaf: true, iconurl: "" }] : undefined,
    },
  );
  await vi.waitFor(() => expect(candidates.entries.value.flat()).toContainEqual(expect.objectContaining({ name: "欧阳新" })));
  expect(await candidates.choose("8")).toEqual([{ type: "mention", character: "欧阳新", uin: "8" }]);
});
