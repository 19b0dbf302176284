import { flushPromises } from "@vue/test-utils";
import { beforeEach, expect, test, vi } from "vitest";
import { defineComponent, h } from "vue";
import type { WrittenDocument } from "@/renderer/editor/WrittenDocument";
import WhiteBoardEditor from "@/renderer/pages/whiteBoard/WhiteBoardEditor.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

type Props = Readonly<Record<string, unknown>>;
const editor = vi.hoisted(() => ({ props: {} as Props, write: (_written: object): void => {}, forget: vi.fn<() => void>() }));
vi.mock("@/renderer/editor/DocEditor.vue", () => ({
  default: defineComponent({
    inheritAttrs: false,
    emits: ["change"],
    setup(_props, { attrs, emit, expose, slots }) {
      editor.write = (written) => emit("change", written);
      expose({ forget: editor.forget, focus: () => {} });
      return () => {
        editor.props = attrs;
        return h("div", slots["beside"]?.());
      };
    },
  }),
}));
// One mock serves the whole file, so calls from an earlier test would be counted in the next.
beforeEach(() => editor.forget.mockClear());

const record = { text: "旧", attribs: "", numToAttrib: [] };
const mention = (vid: string, text: string) => ({ vid, name: vid === "9" ? "李四" : vid, text });
/**
 * Based on the text that the fake service returns by default. "7" is named twice, with "一" first
 * and "三" later, to show which line is sent.
 */
const written = {
  isChanged: true,
  uploads: 0,
  base: record,
  record: { ...record, text: "新" },
  summary: "新",
  mentions: [mention("7", "一"), mention("9", "二"), mention("7", "三")],
} as unknown as WrittenDocument;

const contextOf = (curSpaceId: string) => ({ curSpaceId, isFromLeftBar: true, oss_msg: { space_name: "试产" } });

async function openWindow(
  answer: (method: string, of: Props) => unknown = () => undefined,
  answerOthers: (method: string, of: unknown) => unknown = () => undefined,
) {
  const asked: Array<readonly [name: string, of: Props]> = [];
  const page = await openTestPage(WhiteBoardEditor, {
    shell: {
      globals: {
        // The window finds its space in this state when it starts; later ones come by a commit to
        // the store.
        getStatesyncStore: () =>
          JSON.stringify({ state: { announce: { dataTransportToAnnounce: { ...contextOf("a"), announceChangeFlag: 1 } } } }),
      },
    },
    service(method, [of]) {
      const [service, name = ""] = method.split(".");
      // Calls to other services go to `answerOthers` and aren't listed in `asked`.
      if (service !== "WhiteBoardManager") return answerOthers(method, of);
      asked.push([name, of as Props]);
      const own = answer(name, of as Props);
      // A test that returns undefined for a method leaves it to the defaults below; to make a call
      // fail it throws.
      if (own !== undefined) return own;
      return name === "getwhiteboard" ? { content: JSON.stringify(record), vid: "7", time: 1 } : { vids: ["7"] };
    },
  });
  await flushPromises();
  const click = async (name: string): Promise<void> => {
    // The text must match exactly, and a missing button is passed over silently, so the checks
    // after a click have to prove that it did something.
    [...document.querySelectorAll("button")].find((button) => button.textContent?.trim() === name)?.click();
    await flushPromises();
  };
  // Any message on this channel counts as closing.
  const isClosed = (): boolean => page.bridge.sent.some(([channel]) => channel === "CommonWindowController.invoke");
  return {
    ...page,
    asked,
    click,
    isClosed,
    published: () => asked.filter(([name]) => name === "publishwhiteboard").map(([, of]) => of),
  };
}

test("after a failed load nothing can be written or published over the real text", async () => {
  let isDown = true;
  const { click, root } = await openWindow((name) => {
    if (name === "getwhiteboard" && isDown) throw -1;
  });
  expect(editor.props["is-editable"]).toBe(false);
  expect(root.textContent).toContain("重试");
  isDown = false;
  await click("重试");
  expect(editor.props).toMatchObject({ "is-editable": true, record });
});

test("what the opener has begun stands there once", async () => {
  const draft = { ...record, text: "开头" };
  localStorage.setItem("WHITEBOARD_CONTENT_ONCE", JSON.stringify(draft));
  await openWindow();
  expect(editor.props).toMatchObject({ record, draft });
  // Removed once read, so the next window won't begin with the same draft.
  expect(localStorage.getItem("WHITEBOARD_CONTENT_ONCE")).toBeNull();
});

test("each who is named is told once, the others when all are to know, and then the window closes", async () => {
  const { click, published, isClosed, bridge } = await openWindow();
  editor.write(written);
  await flushPromises();
  await click("通知所有人");
  await click("发布");
  // "7" gets "一", its first line, and no second message for "三". Both who are named are left out
  // of the message to all, which carries the summary.
  const messages = [
    { push_vids: ["7"], content: "一", subtitle: "在空间【试产】的公告中 @ 我" },
    { push_vids: ["9"], content: "二" },
    { push_all: true, no_push_vids: ["7", "9"], content: "新" },
  ];
  expect(published()).toMatchObject([{ space_id: "a", messages }]);
  expect(editor.forget).toHaveBeenCalledOnce();
  expect(isClosed()).toBe(true);
  expect(JSON.stringify(bridge.sent)).toContain("getMainWindow");
});

test("a refused announcement stays as it is written", async () => {
  const { click, isClosed } = await openWindow((name) => {
    if (name === "publishwhiteboard") throw -28010;
  });
  editor.write(written);
  await flushPromises();
  await click("发布");
  // `forget` must not run either, as the text has not been published.
  expect([isClosed(), editor.forget.mock.calls]).toEqual([false, []]);
});

test("the author reads who could not be told before the window closes", async () => {
  // The 1 is a position among the messages sent: 0 went to "7" and 1 to "9", whose name is 李四.
  const { click, isClosed } = await openWindow((name) => (name === "publishwhiteboard" ? { refused: [1] } : undefined));
  editor.write(written);
  await flushPromises();
  await click("发布");
  expect(document.body.textContent).toContain("公告已发布，但未能通知李四");
  expect(isClosed()).toBe(false);
  await click("确定");
  expect(isClosed()).toBe(true);
});

test("only a colleague's newer text raises a question, not the own one whose answer was lost", async () => {
  // Neither the "旧" that the writing began from nor the "新" that is being published, so it must be
  // somebody else's.
  const server = { record: { ...record, text: "别人的" } };
  const { click, published } = await openWindow((name) =>
    name === "getwhiteboard" ? { content: JSON.stringify(server.record), vid: "7", time: 1 } : undefined,
  );
  editor.write(written);
  await flushPromises();
  await click("发布");
  expect(document.body.textContent).toContain("公告已有新内容，发布将替换它");
  [...document.querySelectorAll<HTMLElement>("[role=dialog] button, [role=alertdialog] button")]
    .find(({ textContent }) => textContent?.trim() === "取消")
    ?.click();
  await flushPromises();
  expect(published()).toEqual([]);
  // Now the server holds just what is being published, as after a publish whose answer never
  // arrived, and no question comes up.
  server.record = { ...record, text: "新" };
  await click("发布");
  expect(published()).toHaveLength(1);
});

test("files of a text that was given up go to the recycle bin, but for those that the published one names", async () => {
  const deleted: unknown[] = [];
  // The published text still names a_f1, so of the three dropped below only 2 and 3 are deleted,
  // in one call.
  const published = { ...record, numToAttrib: [["document", '{"fileId":"a_f1"}']] };
  await openWindow(
    (name) => (name === "getwhiteboard" ? { content: JSON.stringify(published), vid: "7", time: 1 } : undefined),
    (method, of) => {
      if (method === "FileOperator.delete") deleted.push(of);
      if (method !== "FileListFetcher.updateFileInfoFromServer") return undefined;
      if (of === "a_f4") throw -1;
      // The last digit of the id serves as the local one: "a_f2" gives 2.
      return { local_id: Number(String(of).at(-1)) };
    },
  );
  const drop = editor.props["drop-files"] as (ids: readonly string[]) => Promise<void>;
  await drop(["a_f1", "a_f2", "a_f3"]);
  expect(deleted).toEqual([[2, 3]]);
  void drop(["a_f4"]);
  await vi.waitFor(() => expect(document.body.textContent).toContain("仍在空间中"));
});

test("who asks for another space while one is being published gets that one, in the same window", async () => {
  // Holds the publishing open until the test calls it, so that the other space is asked for in
  // between.
  let answer = (): void => {};
  const { click, store, isClosed, root } = await openWindow((name) =>
    name === "publishwhiteboard" ? new Promise<void>((resolve) => (answer = resolve)) : undefined,
  );
  editor.write(written);
  await flushPromises();
  await click("通知所有人");
  expect(root.querySelector("[role=checkbox]")?.getAttribute("aria-checked")).toBe("true");
  await click("发布");
  store.commit("updateDataTransportToAnnounce", contextOf("b") as never);
  await flushPromises();
  // The switch waits: the editor stays with "a" until the publishing is answered.
  expect(editor.props["space-id"]).toBe("a");
  answer();
  await vi.waitFor(() => expect(editor.props["space-id"]).toBe("b"));
  expect(isClosed()).toBe(false);
  // The choice to tell everybody belonged to the text for "a" and isn't carried over to "b".
  expect(root.querySelector("[role=checkbox]")?.getAttribute("aria-checked")).toBe("false");
});

test("files that the opener brings along go to the text in their order", async () => {
  const { store } = await openWindow();
  // One name has two dots, of which the last counts, giving "pdf"; the other has none, and its
  // "xls" can only come from the type.
  const fileInfo = [
    { id: "a_f2", name: "b.c.pdf", topId: "a", type: 2 },
    { id: "a_d1", name: "表", topId: "a", type: 21 },
  ];
  store.commit("updateDataTransportToAnnounce", { ...contextOf("b"), addFile: true, fileInfo } as never);
  await vi.waitFor(() =>
    expect(editor.props["attached"]).toMatchObject([
      { fileName: "b.c.pdf", fileType: "Nimbra", fileExt: "pdf", fileId: "a_f2", spaceId: "a" },
      { fileName: "表", fileType: "Lettrio", fileExt: "xls" },
    ]),
  );
  // A space that comes without files must clear those of the one before.
  store.commit("updateDataTransportToAnnounce", contextOf("c") as never);
  await vi.waitFor(() => expect(editor.props).toMatchObject({ "space-id": "c", attached: [] }));
});
