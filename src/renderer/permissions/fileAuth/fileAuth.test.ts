/*
 * Drives the file-rights composables and dialogs against a small server kept in memory, and checks
 * both what is sent and what the page then shows. `open` mounts either a bare component or the
 * share dialog, answers the service calls, and hands back helpers that flush, hold and release
 * saves. Most tests lay a change on the control, force the save and compare `server.saves`, which
 * has the parsed texts in order of arrival. The server raises `mtime` with each accepted save, so
 * a later one passes only if the control has taken over the answer before it.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { defineComponent, h, shallowRef } from "vue";
import type { FileAuthSetting as Answer } from "@/common/contract/fileAuthManager";
import type { MemberEntry, ShareAuth } from "@/common/contract/rights";
import { memberMenuOf } from "@/renderer/permissions/fileAuth/fileAuthLevels";
import { changeMembers, changeParentMembers, setFields } from "@/renderer/permissions/fileAuth/settingChanges";
import { useAddMembers } from "@/renderer/permissions/fileAuth/useAddMembers";
import { useFileAuthSetting, type FileAuthControl } from "@/renderer/permissions/fileAuth/useFileAuthSetting";
import FileAuthDialog from "@/renderer/permissions/fileAuth/FileAuthDialog.vue";
import FileShareDialog from "@/renderer/permissions/fileAuth/FileShareDialog.vue";
import { createDirectory } from "@/renderer/members/directory.fixture";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Id 5 stands in both `vid_list` and `party_list`, so a change that matched by id without its list
 * would show up in the expected texts.
 */
const shared: ShareAuth = {
  mtime: 10,
  enable_corp_internal: true,
  internal_auth: 1,
  enable_corp_external: true,
  external_auth: 4,
  enable_readonly_ability: false,
  father_auth_info: {
    inherit: true,
    name: "S",
    from_space: true,
    co_auth_list: {
      items: [
        { id: "1", type: 1, auth: 3 },
        { id: "7", type: 2, auth: 2, from_vid: "1", corp_name: "C" },
      ],
      quit_vid: ["9"],
    },
  },
  extra_auth_list: {
    vid_list: [{ id: "5", auth: 1, from_vid: "2" }],
    tk_list: [{ id: "6", auth: 4 }],
    party_list: [{ id: "5", auth: 1 }],
  },
};
/**
 * Entries of the extra lists carry `fromVid` in what is sent, but `from_vid` in the server's own
 * state; `takeSetting` translates between the two.
 */
type Text = {
  readonly extra_auth_list: Readonly<Record<string, ReadonlyArray<{ id: string; auth: number; fromVid: string }>>>;
  readonly father_auth_info: { readonly inherit: boolean; readonly co_auth_list: { readonly items: readonly MemberEntry[] } };
  readonly show_water_mark: boolean;
  readonly enable_readonly_ability: boolean;
  readonly external_auth: number;
};

/**
 * `lastMtime` names the state the sender built on. `follows` marks a save that goes out while an
 * earlier one is still unanswered.
 */
type SentSetting = { readonly setting: string; readonly lastMtime: number; readonly follows?: boolean };

/** The server keeps what it is sent and refuses what was made from an older state. Halyx knows nobody. */
async function open({
  picked = {} as object,
  isReachable = true,
  auth = 3,
  isNormalFile = true,
  rights = shared,
  isShared = false,
} = {}) {
  // Tests change this object while the page runs. A `refusal` other than 0 is thrown at each save,
  // `atOnce` counts the saves under way and `most` keeps its peak, and `conflicts` are entries the
  // server takes out of `vid_list`.
  const server = {
    rights,
    isReachable,
    refusal: 0,
    saves: [] as Text[],
    atOnce: 0,
    most: 0,
    following: 0,
    conflicts: [] as object[],
  };
  // Has room for one held save: a second would overwrite it, and `answer` would release only the
  // latest.
  let answerSave: (() => void) | undefined;
  let isHeld = false;
  // Records the text before any waiting, so a held save is already visible in `saves`. Refusal and
  // `mtime` are looked at after the wait and judge the state of that moment.
  const takeSetting = async ({ setting, lastMtime, follows }: SentSetting): Promise<object> => {
    const text = JSON.parse(setting) as Text;
    if (follows) server.following++;
    // Counts this save in before taking the peak: two that overlap give 2, while saves strictly
    // one after another leave it at 1.
    server.most = Math.max(server.most, ++server.atOnce);
    server.saves.push(text);
    if (isHeld) await new Promise<void>((resolve) => (answerSave = resolve));
    server.atOnce--;
    if (server.refusal) throw server.refusal;
    // From state 10 a save naming 10 passes and moves the server to 11; another that still names
    // 10 is then refused.
    if (lastMtime !== server.rights.mtime) throw -9055;
    const lists = Object.entries(text.extra_auth_list).map(([name, list]) => [
      name,
      list.map(({ id, auth, fromVid }) => ({ id, auth, from_vid: fromVid })),
    ]);
    const refused = new Set(server.conflicts.map((one) => (one as { id: string }).id));
    const extra_auth_list = Object.fromEntries(lists) as Record<string, Array<{ id: string; auth: number }>>;
    extra_auth_list["vid_list"] = extra_auth_list["vid_list"]!.filter(({ id }) => !refused.has(id));
    // Spreads over `shared`, not over the current rights: a field the text leaves out falls back
    // to its base value instead of keeping what an earlier save had set.
    server.rights = { ...shared, ...text, extra_auth_list, mtime: lastMtime + 1 };
    return { body: { share_auth: server.rights, conflict_auth_list: { items: server.conflicts }, notify_add_member: true } };
  };
  let control!: FileAuthControl;
  let add!: () => Promise<void>;
  // `isDir` follows `isNormalFile`, so the default object counts as a folder wherever `isDir` is
  // asked first, and false makes it a document.
  const object = { docId: "", fileId: "f", fileInfo: { name: "F" }, isNormalFile, isDir: isNormalFile, from: "preview" } as const;
  // The composables need a component's scope for their watchers and disposal hooks, so they run in
  // the setup of one that renders nothing.
  const Dialog = defineComponent(() => {
    control = useFileAuthSetting(object);
    add = useAddMembers(control).showSpaceOperation;
    return () => null;
  });
  // Turning this false unmounts `Dialog`, which ends its scope as closing the window would.
  const isShown = shallowRef(true);
  const directory = createDirectory();
  // With `isShared` the share dialog is mounted in place of `Dialog`, so `control` and `add` stay
  // unassigned and such a test has to go by the page and `server`.
  const { store } = await openTestPage(() => (isShared ? h(FileShareDialog, object) : isShown.value ? h(Dialog) : null), {
    shell: { answers: { nimbra_message: (name: string) => (name === "halyx/selectContacts" ? picked : {}) } },
    service(method, args) {
      const [first] = args;
      // The signed-in member is vid 2, who has also added entry 5 in `shared`; hence the `by 2` in
      // the expected texts.
      if (method === "loginAccount.getCorpInfo") return { vid: "2", corpId: "c", isPersonalCorp: false };
      if (method === "FileAuthManager.setFileAuth") return takeSetting(first as never);
      if (method !== "FileAuthManager.getFileAuthSetting") return directory.service(method, args);
      // Only the reading of rights fails. Saves would still be recorded, so an empty `saves`
      // proves that none was tried.
      if (!server.isReachable) throw -1;
      return { auth, from_share_space: false, share_auth: server.rights } satisfies Answer;
    },
  });
  // One flush may not reach the end of a chain in which each answer starts another call, so
  // several are made in a row.
  const settle = async (): Promise<void> => {
    for (let turn = 0; turn < 5; turn++) await flushPromises();
  };
  await settle();
  return {
    store,
    control,
    server,
    add,
    settle,
    /** The window is being closed, or the quiet time is over. */
    saveNow: async () => {
      window.dispatchEvent(new Event("beforeunload"));
      await settle();
    },
    hold: () => void (isHeld = true),
    answer: async () => {
      // Later saves must pass before the held one is released, because its answer sets off the
      // next save, which would otherwise hang as well.
      isHeld = false;
      answerSave?.();
      await settle();
    },
    close: async () => {
      isShown.value = false;
      await settle();
    },
  };
}
/**
 * Keeps the order in which entries were sent, so a comparison also notices a moved entry. One
 * without an adder ends in `by ` with the space, and an empty list adds nothing.
 */
const levels = ({ extra_auth_list: lists }: Text): string =>
  Object.entries(lists)
    .flatMap(([name, list]) => list.map(({ id, auth, fromVid }) => `${name} ${id}=${auth} by ${fromVid}`))
    .join(", ");
const everybody = "vid_list 5=1 by 2, tk_list 6=4 by , party_list 5=1 by ";

test("a save carries all rights as they were read, also of people whom nobody can name", async () => {
  const { control, server, saveNow } = await open();
  control.debounceSaveAuthSetting(setFields({ showWaterMark: true }));
  await saveNow();
  const [text] = server.saves;
  expect(levels(text!)).toBe(everybody);
  expect(text).toMatchObject({
    show_water_mark: true,
    enable_readonly_ability: false,
    external_auth: 4,
    enable_corp_external: true,
    father_auth_info: { inherit: true, name: "S", co_auth_list: { items: shared.father_auth_info!.co_auth_list!.items } },
  });
});

test("nothing is written before the rights have been read, or after they could not be", async () => {
  const { control, server, settle, saveNow, add } = await open({
    isReachable: false,
    picked: { selectedContacts: [{ id: "8" }] },
  });
  expect(control.state.value).toBe("failed");
  // Both this change and the picked person have to be dropped, not queued: the later read
  // succeeds, and still no save may follow it.
  control.debounceSaveAuthSetting(setFields({ showWaterMark: true }));
  await add();
  await saveNow();
  server.isReachable = true;
  void control.fetchLastDataFromCGI();
  await settle();
  expect([control.state.value, control.setting.value.showWaterMark, server.saves.length]).toEqual(["ready", false, 0]);
});

test("one save at a time: what is done meanwhile is laid over its answer and follows", async () => {
  const { control, server, saveNow, hold, answer } = await open();
  hold();
  control.debounceSaveAuthSetting(changeMembers([{ type: "vidList", id: "5" }], 4));
  await saveNow();
  // These two wait for the held save but show in `setting` at once. The first answer moves the
  // server from 10 to 11 and the save that follows to 12. Its text keeps 5 at level 4 and no
  // longer has entry 6, since 255 removes.
  control.debounceSaveAuthSetting(
    setFields({ approveOnlyByAdmin: true }),
    changeMembers([{ type: "applyTkList", id: "6" }], 255),
  );
  await saveNow();
  expect(control.setting.value).toMatchObject({ approveOnlyByAdmin: true, applyTkList: [], vidList: [{ auth: 4 }] });
  await answer();
  expect(server).toMatchObject({ most: 1, rights: { mtime: 12, approve_only_by_admin: true } });
  expect(server.saves.map(levels)).toEqual([
    "vid_list 5=4 by 2, tk_list 6=4 by , party_list 5=1 by ",
    "vid_list 5=4 by 2, party_list 5=1 by ",
  ]);
});

test("after a refusal the dialog shows what holds, and does not try it again", async () => {
  const { control, server, saveNow } = await open();
  server.rights = { ...shared, mtime: 11, internal_auth: 4 }; // a colleague was quicker
  // The control still builds on `mtime` 10 while the server is at 11, so this save is refused with
  // -9055.
  control.debounceSaveAuthSetting(setFields({ showWaterMark: true }));
  await saveNow();
  expect(document.querySelector(".nb_note")?.textContent).toContain("修改失败，成员列表已发生变更 -9055");
  expect(control.setting.value).toMatchObject({ showWaterMark: false, internalAuth: 4, lastMtime: 11 });
  // Builds on the state taken over after the refusal: the text has the colleague's level 4 and
  // must not bring the refused water mark back.
  control.debounceSaveAuthSetting(setFields({ approveOnlyByAdmin: true }));
  await saveNow();
  expect(server.saves[1]).toMatchObject({ show_water_mark: false, internal_auth: 4, approve_only_by_admin: true });
});

test("changes of one second go out together, and at once when the dialog closes", async () => {
  const { control, server, close } = await open();
  control.debounceSaveAuthSetting(setFields({ showWaterMark: true }));
  control.debounceSaveAuthSetting(changeMembers([{ type: "vidList", id: "5" }], 255));
  // No event forces the save here, so it is the quiet time itself that has to send both changes as
  // one.
  await vi.waitFor(() => expect(server.saves).toHaveLength(1));
  // Waits until the first answer has been taken over; the next change then starts a save of its
  // own, which closing the dialog must send without delay.
  await vi.waitFor(() => expect(control.read.value.showWaterMark).toBe(true));
  control.debounceSaveAuthSetting(setFields({ showWaterMark: false }));
  await close();
  expect(server.saves.map((text) => text.show_water_mark)).toEqual([true, false]);
});

test("a page that ends during a save leaves behind what waits for it", async () => {
  const { control, server, settle, saveNow, hold } = await open();
  hold();
  control.debounceSaveAuthSetting(setFields({ showWaterMark: true }));
  await saveNow();
  control.debounceSaveAuthSetting(setFields({ approveOnlyByAdmin: true }));
  // The first save is never answered, so the second cannot wait for it. It leaves while the first
  // is open, is marked as following, and carries both changes, because what the first will bring
  // is not known yet.
  window.dispatchEvent(new Event("pagehide"));
  await settle();
  expect(server.saves[1]).toMatchObject({ show_water_mark: true, approve_only_by_admin: true });
  expect(server.following).toBe(1);
});

test("people are added with no more than the member has; those who are in the space stay out, and stay out", async () => {
  const { control, server, add, settle, saveNow } = await open({
    picked: { selectedContacts: [{ id: "8", name: "Eve" }, { id: "5" }, { id: "3" }], selectedDepartments: [{ id: "5" }] },
  });
  // The server says that 3 is in the space already. The first text still names it, the answer
  // leaves it out, and the second text, built on that answer, has only 8 and 5.
  server.conflicts = [{ type: 1, id: "3" }];
  await add();
  await settle();
  // Those picked come first, in the picker's order. Person 5 and department 5 were listed before,
  // so each appears once and keeps level and adder.
  expect(levels(server.saves[0]!)).toBe(
    "vid_list 8=1 by 2, vid_list 5=1 by 2, vid_list 3=1 by 2, tk_list 6=4 by , party_list 5=1 by ",
  );
  control.debounceSaveAuthSetting(setFields({ showWaterMark: true }));
  await saveNow();
  expect(server.saves[1]?.extra_auth_list["vid_list"]?.map(({ id }) => id)).toEqual(["8", "5"]);
});

test("a picker that was closed, or that answers a dialog that is gone, lets nobody in", async () => {
  const cancelled = await open({ picked: { selectedContacts: [], selectedDepartments: [] } });
  await cancelled.add();
  const late = await open({ picked: { selectedContacts: [{ id: "8" }] } });
  // Left pending on purpose: the dialog closes before the picker's answer is used, and that answer
  // must then have no effect.
  const adding = late.add();
  await late.close();
  await adding;
  await late.settle();
  expect([cancelled.server.saves, late.server.saves]).toEqual([[], []]);
});

test("who is denied a folder gets an entry of their kind, with the ids of their company", async () => {
  const { control, server, saveNow } = await open();
  const member = { id: "7", name: "", leaf: true, circleId: "3", groupId: "4" };
  // Id 7 is listed above with type 2, but this member has type 3. Kind and id count together, so a
  // new entry is appended and the old one keeps its level 2.
  control.debounceSaveAuthSetting(changeParentMembers([{ ...member, key: "member 7", type: 3 }], 255));
  await saveNow();
  expect(server.saves[0]?.father_auth_info).toMatchObject({
    inherit: false,
    co_auth_list: {
      items: [
        { id: "1", auth: 3 },
        { id: "7", type: 2, auth: 2 },
        { id: "7", type: 3, auth: 255, circle_id: "3", group_id: "4" },
      ],
    },
  });
});

/**
 * `by` is who added the entry; the member looking is vid 2. The last two fields give the expected
 * menu keys in order. With auth 4 a file leaves only removal, as level 1 outweighs 4, while on a
 * document both weigh the same and 1 can be given too.
 */
const menus = [
  { who: "a manager", auth: 3, by: "1", ofFile: "1 255", ofDocument: "2 1 255" },
  { who: "who has added them", auth: 2, by: "2", ofFile: "1 255", ofDocument: "2 1 255" },
  { who: "who has added them and may only see", auth: 4, by: "2", ofFile: "255", ofDocument: "1 255" },
  { who: "somebody else", auth: 2, by: "1", ofFile: "", ofDocument: "" },
  { who: "an editor while managers keep it for themselves", auth: 2, by: "2", adminOnly: true, ofFile: "", ofDocument: "" },
];
test.each(menus)(
  "people are changed no further than one's own right: $who",
  async ({ auth, by, adminOnly, ofFile, ofDocument }) => {
    for (const isNormalFile of [true, false]) {
      const { control } = await open({ auth, isNormalFile, rights: { ...shared, approve_only_by_admin: adminOnly } });
      const keys = memberMenuOf(control, { fromVid: by }).flatMap((group) => group.map(({ key }) => key));
      expect(keys.join(" ")).toBe(isNormalFile ? ofFile : ofDocument);
    }
  },
);

/**
 * The name goes into the selector without quotes, so it has to be a single plain word.
 */
const boxOf = (name: string) => document.querySelector<HTMLElement>(`[role=checkbox][aria-label=${name}]`);
/**
 * Flushes first, so that pending rendering is done before the button is looked for. `at` chooses
 * among buttons with the same text, and a missing button is passed over silently, which leaves it
 * to the next expectation to notice.
 */
async function pressButton(name: string, at = 0): Promise<void> {
  await flushPromises();
  [...document.querySelectorAll("button")].filter(({ textContent }) => textContent?.trim() === name)[at]?.click();
  await flushPromises();
}

test("without Halyx people are picked from the company's own directory", async () => {
  const { store, add, server, saveNow } = await open();
  store.commit("updateIsSupportContactByHalyx", false);
  // Not awaited, because it ends only after the picker has been answered further down.
  void add();
  await vi.waitFor(() => expect(boxOf("Ann")).not.toBeNull());
  // Ann is person 7 and Tests is department 3, which end up in two different lists.
  for (const name of ["Ann", "Tests"]) boxOf(name)?.click();
  await pressButton("确定");
  await saveNow();
  expect(levels(server.saves[0]!)).toBe(
    "vid_list 7=1 by 2, vid_list 5=1 by 2, tk_list 6=4 by , party_list 3=1 by 2, party_list 5=1 by ",
  );
});

test("a file is shared with each at their own level, and the dialog stays when the server refuses", async () => {
  const { server, settle } = await open({ isShared: true });
  await vi.waitFor(() => expect(boxOf("Ann")).not.toBeNull());
  await pressButton("分享");
  expect([document.querySelector(".nb_note")?.textContent, server.saves]).toEqual([expect.stringContaining("未选中任何人"), []]);
  for (const name of ["Ann", "Tests"]) boxOf(name)?.click();
  await pressButton("可下载");
  // Takes the second entry of the level menu opened just before. Ann goes to level 4 by it, while
  // the department stays at 1.
  document.querySelectorAll<HTMLElement>("[role^=menuitem]")[1]?.click();
  // The refused attempt is still recorded as `saves[0]`. Selection and levels must survive it, so
  // that pressing again sends the same people as `saves[1]`.
  server.refusal = -1;
  await pressButton("分享");
  await settle();
  expect(boxOf("Ann")).not.toBeNull();
  server.refusal = 0;
  await pressButton("分享");
  await settle();
  expect(levels(server.saves[1]!)).toBe(
    "vid_list 7=4 by 2, vid_list 5=1 by 2, tk_list 6=4 by , party_list 3=1 by 2, party_list 5=1 by ",
  );
});

// The number thrown by the service decides the text: two codes have one of their own, and -1 gets
// the general one.
test.each([
  [-9042, "文档已被删除"],
  [-9007, "文件不存在"],
  [-1, "内容加载失败"],
])("the dialog says why it has no rights to show: %i", async (ret, want) => {
  const object = {
    docId: "w2_1",
    fileId: "",
    fileInfo: { name: "D" },
    isNormalFile: false,
    isDir: false,
    from: "preview",
  } as const;
  await openTestPage(() => h(FileAuthDialog, object), {
    service(method) {
      if (method === "FileAuthManager.getFileAuthSetting") throw ret;
      return undefined;
    },
  });
  await vi.waitFor(() => expect(document.querySelector(".nb_state")?.textContent).toContain(want));
});
