/*
 * Plays the dialog for a new space through on a test page: members are picked, their levels read
 * off the rows, a name typed and the space asked for. `open` stands in for what the dialog talks
 * to: Halyx's picker answers with `picked`, and the handler records what it is sent and then
 * waits. As it waits until `answer()` is called, a test can look at the dialog while the request
 * is under way and again once it has ended.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import { pageChannels } from "@/common/constants/pageChannels";
import { createDirectory } from "@/renderer/members/directory.fixture";
import CreateSpaceDialog from "@/renderer/spaces/CreateSpaceDialog.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

type Sent = { readonly members: ReadonlyArray<Record<string, unknown>>; readonly name: string };

/** Halyx knows nobody by name, and its picker answers what is given. */
async function open(picked: readonly object[] = [], refusal = 0) {
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(400); // rows are drawn as far as they are seen
  const sent: Sent[] = [];
  const asked: Array<Record<string, unknown>> = [];
  let answer = (): void => {};
  const onClose = vi.fn();
  async function comfirmHandler(members: readonly string[], { name }: { readonly name: string }): Promise<void> {
    sent.push({ members: members.map((text) => JSON.parse(text) as Record<string, unknown>), name });
    // The request is in `sent` before this wait, so it counts as soon as it is made. A further
    // call would replace `answer`, and the promise before it could no longer be settled.
    await new Promise<void>((resolve) => (answer = resolve));
    // 0 lets the request succeed; another number becomes the `code` of the error, thrown once the
    // wait is over.
    if (refusal) throw Object.assign(new Error("refused"), { code: refusal });
  }
  const { store } = await openTestPage(() => h(CreateSpaceDialog, { comfirmHandler, onClose }), {
    service: createDirectory().service,
    shell: {
      modules: { loginAccount: { vid: "5", corpId: "8" } },
      answers: {
        [pageChannels.nimbra_message](name: string, fields: Record<string, unknown>) {
          // Other messages get an empty answer and stay out of `asked`, whose indexes therefore
          // count calls of the picker.
          if (name !== "halyx/selectContactsForNimbra") return {};
          asked.push(fields);
          return { result: picked };
        },
      },
    },
  });
  const buttons = (): HTMLButtonElement[] => [...document.querySelectorAll("button")];
  return {
    store,
    sent,
    asked,
    onClose,
    answer: async () => {
      answer();
      await flushPromises();
    },
    /** Names with their levels. */
    rows: () =>
      [...document.querySelectorAll(".nb_member_name, .nb_level")].map(({ textContent }) => textContent?.trim()).join(" "),
    createButton: () => buttons().find((button) => button.textContent === "创建空间"),
    error: () => document.querySelector("[role=alert]")?.textContent,
    type: (text: string): void => {
      const field = document.querySelector("input") as HTMLInputElement;
      field.value = text;
      field.dispatchEvent(new Event("input"));
    },
    click: async (name: string) => {
      buttons()
        .find((button) => button.textContent?.trim() === name)
        ?.click();
      // Adding members loads the pinyin sorter with a dynamic import. Without this wait the rows
      // could be read before the new members are in them.
      await vi.dynamicImportSettled();
      await flushPromises();
    },
  };
}

test("the creator manages the space though Halyx doesn't know them, and guests from outside are let in to read", async () => {
  const { sent, asked, onClose, answer, type, click, rows } = await open([
    { departmentId: "5", name: "子部门", isFolder: 1 },
    { userId: "7", name: "阿外", corpName: "别家", circleId: "3" },
    { userId: "6", name: "王", leaf: true },
  ]);
  await click("添加成员");
  // The creator stays in front and the others follow by pinyin (a, wang, zi), though the picker
  // named the department first.
  expect(rows()).toBe("5 管理员 阿外 可下载 王 可编辑 子部门 可编辑");
  await click("添加成员");
  // Colleague 5 and department 5 share an id, so they have to go in separate lists.
  expect(asked[1]).toMatchObject({ disabledUserIds: ["5", "7", "6"], disabledDepartmentIds: ["5"] });

  type("  新空间 ");
  await click("创建空间");
  // This click falls into the time when the handler still waits, and the single entry in `sent`
  // shows that it asks for nothing more.
  await click("创建空间");
  expect(sent).toEqual([
    {
      name: "新空间",
      members: [
        { auth: 3, id: "5", type: 1 },
        { auth: 1, id: "7", type: 1, circleId: "3" },
        { auth: 2, id: "6", type: 1 },
        { auth: 2, id: "5", type: 2 },
      ],
    },
  ]);
  expect(onClose).not.toHaveBeenCalled();
  await answer();
  expect(onClose).toHaveBeenCalledOnce();
});

test("a refused name can be mended at once; who may make no spaces can't try again", async () => {
  const { sent, type, click, error, answer, createButton, onClose } = await open([], -9048);
  type("a:b");
  await click("创建空间");
  // The name is turned down before the handler is called, hence the empty `sent`.
  expect([error(), sent]).toEqual(['不能包含 ?"/\\<>*|: 等字符', []]);
  type("ab");
  await click("创建空间");
  await answer();
  // One request has gone out, the button is off and the dialog is still open.
  expect([sent.length, createButton()?.disabled, onClose.mock.calls.length]).toEqual([1, true, 0]);
});

test("without Halyx members are picked from the company's own directory, and those who are in already can't be", async () => {
  const { store, asked, click, rows } = await open();
  // The flag is read each time members are picked, so it can be switched after the dialog stands.
  store.commit("updateIsSupportContactByHalyx", false);
  const tick = async (...names: readonly string[]): Promise<void> => {
    await click("添加成员");
    await vi.waitFor(() => expect(document.querySelector("[role=checkbox][aria-label=Ann]")).not.toBeNull());
    for (const name of names) document.querySelector<HTMLElement>(`[role=checkbox][aria-label=${name}]`)?.click();
    await flushPromises();
    await click("确定");
  };
  await tick("Ann", "Tests");
  expect(rows()).toBe("5 管理员 Ann 可编辑 Tests 可编辑");
  await tick("Ann", "Bob");
  // Ann is clicked again and still stands there once; Bob is sorted in between her and Tests. The
  // empty list means that Halyx was not asked.
  expect([rows(), asked]).toEqual(["5 管理员 Ann 可编辑 Bob 可编辑 Tests 可编辑", []]);
});
