/*
 * Mounts parts of the board page against a fake server and a fake Halyx, clicks through them as a
 * member would, and checks what is shown and what was asked. openMenu opens the more menu for one
 * member and hands back the recorded requests, the entries on offer and a way to pick one; press
 * then answers the dialog that follows. The tests of the tag dialog and of renaming mount their
 * components themselves, as they don't begin in that menu. Elements are looked up in the whole
 * document, not within the mounted component.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h, ref } from "vue";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import AddTag from "@/renderer/pages/blackboard/board/AddTag.vue";
import BoardDetail from "@/renderer/pages/blackboard/board/BoardDetail.vue";
import BlackboardMoreMenu from "@/renderer/pages/blackboard/board/BlackboardMoreMenu.vue";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import InputDialog from "@/renderer/pages/blackboard/frame/InputDialog.vue";

const [creator, admin, member, stranger] = ["9", "8", "7", "6"] as const;
/**
 * The first id is 10977524091715585, which is odd and above 2^53, so a plain number would round
 * it. BigInt keeps it exact until it is a string.
 */
const [bot, otherBot] = [1, 2].map((n) => String((39n << 48n) + BigInt(n))) as [string, string];
const board = (more: Partial<BlackboardInfo> = {}): BlackboardInfo =>
  ({
    blackboard_id: "1",
    name: "试产",
    creator_vid: creator,
    is_private: 0,
    team_info: { teamid: "3", team_name: "产品部", admins: [admin] },
    follow_vids: { vids: [creator, admin, member] },
    ...more,
  }) as BlackboardInfo;

type Answers = Readonly<Record<string, (record: never) => unknown>>;

/** The menu of a board, for that member. Both record what they are asked. */
async function openMenu(
  info: BlackboardInfo,
  me: string,
  { service = {}, halyx = {} }: { service?: Answers; halyx?: Answers } = {},
) {
  const asked: Array<readonly [string, unknown]> = [];
  const answer = (answers: Answers, name: string, record: unknown): unknown => {
    // A request without a prepared answer gets an empty object and leaves no record, so `asked`
    // holds just the names that a test has answers for.
    if (!(name in answers)) return {};
    asked.push([name, record]);
    return answers[name]?.(record as never);
  };
  const menu = ref<InstanceType<typeof BlackboardMoreMenu>>();
  await openBoardPage(() => h(BlackboardMoreMenu, { ref: menu, info, isFollowed: me !== stranger }), {
    service: (method, [record]) => answer(service, method.split(".")[1] ?? "", record),
    shell: { answers: { nimbra_message: (name: string, record: unknown) => answer(halyx, name, record) } },
    prepare: ({ store }) => store.commit("setWHOAMI", me),
  });
  menu.value?.showMenu({ top: 0, left: 0 });
  await flushPromises();
  const items = () => [...document.querySelectorAll<HTMLElement>("[role=menuitem]")];
  const textOf = (element: HTMLElement): string => element.textContent?.trim() ?? "";
  // `offered` is fixed when the menu has opened, while `pick` looks the entries up again at each
  // click.
  return {
    asked,
    offered: items().map(textOf),
    pick: async (text: string) => {
      // A text that no entry has clicks nothing and raises no error here; the expectations after
      // it have to notice.
      items()
        .find((item) => textOf(item) === text)
        ?.click();
      await flushPromises();
    },
  };
}
const press = async (text: string): Promise<void> => {
  // The dialog may come some time after the click that asks for it, so the search is repeated
  // until the button is there. The click follows the expectation, hence a round that finds nothing
  // presses nothing. Menu entries carry a role and are left out.
  await vi.waitFor(() => {
    const button = [...document.querySelectorAll<HTMLElement>("button:not([role])")].find(
      (one) => one.textContent?.trim() === text,
    );
    expect(button).toBeDefined();
    button?.click();
  });
};

const forAll = ["转发", "查看dez信息"];
const forMembers = ["转发", "添加成员", "查看dez信息", "添加机器人", "新帖子通知", "退出dez"];
// An archived board offers its creator no more than a stranger gets, while a private one leaves
// out the entry for quitting and has archiving and deleting instead.
test.each([
  { who: "a stranger", me: stranger, is: {}, offered: forAll },
  { who: "a member", me: member, is: {}, offered: forMembers },
  { who: "a member of an archived board", me: creator, is: { is_archived: true }, offered: forAll },
  {
    who: "the creator of a private board",
    me: creator,
    is: { is_private: 1 },
    offered: ["转发", "添加成员", "查看dez信息", "设置发帖规则", "添加机器人", "新帖子通知", "归档", "删除dez"],
  },
  {
    who: "a member of a board for everybody who may not post",
    me: member,
    is: { is_all_memeber_blackboard: true, post_constraint: { constraint_type: 2 } },
    offered: ["转发", "查看dez信息", "新帖子通知"],
  },
])("$who is offered what they may do with it", async ({ me, is, offered }) => {
  expect((await openMenu(board(is), me)).offered).toEqual(offered);
});

test("who is outside the team is asked for, the others come at once, and nobody is lost who came meanwhile", async () => {
  // Three contacts are picked, but the nameless one with vid 2 never reaches the team check. Of
  // the others, 4 is in the team and 5 is not. The server's list already has 11, which the menu's
  // own board lacks, so 11 must survive the change.
  const { asked, pick } = await openMenu(board(), member, {
    halyx: { "halyx/selectContacts": () => ({ selectedContacts: [{ vid: 4, name: "a" }, { vid: 5, name: "b" }, { vid: 2 }] }) },
    service: {
      isVidInBBTeam: () => ({ in_team_vids: ["4"], not_in_team_vids: ["5"] }),
      requestAddUserToBBTeam: () => ({}),
      getBlackboardInfo: () => ({ info: { info: board({ follow_vids: { vids: [creator, admin, member, "11"] } }) } }),
      modifyBlackboard: () => ({}),
    },
  });
  await pick("添加成员");
  await press("确定");
  // The change of the list is the last request of this path, so once it is recorded the others are
  // there too.
  await vi.waitFor(() => expect(asked.map(([name]) => name)).toContain("modifyBlackboard"));
  // The first record is the contact picker's own. Order counts in the rest: the request for 5 goes
  // out before 4 is added.
  expect(asked.slice(1).filter(([name]) => name !== "getBlackboardInfo")).toEqual([
    ["isVidInBBTeam", { teamid: "3", vids: ["4", "5"] }],
    ["requestAddUserToBBTeam", { blackid: "1", teamid: "3", vids: ["5"] }],
    ["modifyBlackboard", { info: { blackboard_id: "1", follow_vids: { vids: [creator, admin, member, "11", "4"] } } }],
  ]);
});

test("the bot picker comes back until the member has chosen none", async () => {
  // One entry for each time the picker opens; the empty one stands for a member who chooses none.
  const rounds = [[bot], [otherBot], []];
  const { asked, pick } = await openMenu(board(), member, {
    halyx: {
      "halyx/addRobot": ({ operateType }: { operateType: number }) => ({
        robotIdList: operateType === 1 ? (rounds.shift() ?? [bot]).map((id) => ({ id })) : [],
      }),
    },
    service: { getBlackboardInfo: () => ({ info: { info: board() } }), modifyBlackboard: () => ({}) },
  });
  await pick("添加机器人");
  // The third opening takes the last entry out. The flush after it lets the loop see the empty
  // choice and end.
  await vi.waitFor(() => expect(rounds).toEqual([]));
  await flushPromises();
  const told = asked.filter(([name]) => name === "halyx/addRobot").map(([, record]) => record);
  // The records hold more fields than these, but their number has to match: two rounds of picking
  // and telling, then a last picking. Each list already contains the bots of the rounds before.
  expect(told).toMatchObject([
    { operateType: 1, vids: [] },
    { operateType: 2, vids: [bot] },
    { operateType: 1, vids: [bot] },
    { operateType: 2, vids: [bot, otherBot] },
    { operateType: 1, vids: [bot, otherBot] },
  ]);
});

test("a refused change is told", async () => {
  // The refusal is a bare number, not an Error, and the member still has to get a readable text.
  const refuse = (): never => {
    throw -1;
  };
  const { pick } = await openMenu(board(), creator, { service: { modifyBlackboard: refuse } });
  await pick("归档");
  await press("确认归档");
  await vi.waitFor(() => expect(document.body.textContent).toContain("操作失败，请稍候重试"));
});

test("a tag without a text keeps its dialog, which has an answer once there is a tag", async () => {
  const dialog = ref<InstanceType<typeof AddTag>>();
  const service = vi.fn<(method: string, args: readonly unknown[]) => unknown>();
  const { board: window } = await openBoardPage(() => h(AddTag, { ref: dialog }), { service });
  const heard = vi.fn<() => void>();
  window.$bus.on("TAG_CHANGE", heard);
  const made = vi.fn<() => void>();
  // The promise is not awaited, since it must stay open while the dialog refuses the empty text.
  void dialog.value?.confirm().then(made);
  await flushPromises();
  await press("确定");
  await vi.waitFor(() => expect(document.body.textContent).toContain("标签内容不能为空"));
  expect(made).not.toHaveBeenCalled();
  const field = document.querySelector<HTMLInputElement>("[role=dialog] input")!;
  // Nine characters are typed, and the request at the end carries the first eight.
  field.value = "一二三四五六七八九";
  field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  await press("确定");
  await vi.waitFor(() => expect(made).toHaveBeenCalled());
  expect(heard).toHaveBeenCalledOnce();
  expect(service.mock.calls.at(-1)?.[1]).toMatchObject([{ text: "一二三四五六七八" }]);
});

test("a name that another board of the team has stays in its dialog, to be mended", async () => {
  // The fake service reads this variable at each request, so clearing it later makes the same name
  // acceptable.
  let duplicate_name_id: string | undefined = "2";
  const info = board();
  await openBoardPage(() => [h(BoardDetail, { info, isFollowed: true }), h(InputDialog)], {
    service: (method) => (method.endsWith("modifyBlackboard") ? { duplicate_name_id } : undefined),
    prepare: ({ store }) => store.commit("setWHOAMI", creator),
  });
  const field = () => document.querySelector<HTMLInputElement>("[role=dialog] input");
  document.querySelector<HTMLElement>("[aria-label=修改名称]")?.click();
  await flushPromises();
  field()!.value = "量产";
  field()!.dispatchEvent(new Event("input"));
  await flushPromises();
  await press("确定");
  await vi.waitFor(() => expect(document.body.textContent).toContain("当前团队已经有同名的dez了"));
  // The refused name is still in the field, so the second press sends it again without typing.
  expect(field()?.value).toBe("量产");
  duplicate_name_id = undefined;
  await press("确定");
  await vi.waitFor(() => expect(field()).toBeNull());
});
