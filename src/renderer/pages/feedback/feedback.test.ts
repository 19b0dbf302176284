/*
 * Runs the feedback window against a local service made of plain functions, to check that nothing
 * a member wrote gets lost or is sent twice. open() builds that service afresh for each window and
 * hands out its records, uploads and set of failures. A test changes the set while the window is
 * open, to let a step fail first and succeed afterwards. The helpers press buttons by their text
 * and wait for words to appear.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import type { Feedback as Sent } from "@/common/contract/auxiliaryServices";
import Feedback from "@/renderer/pages/feedback/Feedback.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

vi.mock("@/renderer/platform/keptTexts", () => import("@/renderer/platform/keptTexts.fixture"));

/** The window over a server that fails at what a test names. */
async function open(failures: readonly string[] = []) {
  // The list the window reads is the very array that addFeedback fills, so a record sent can be
  // opened afterwards in the same window.
  const records: Array<Sent & { readonly id: string }> = [];
  const failing = new Set(failures);
  const uploads: string[] = [];
  const answers: Readonly<Record<string, (...args: readonly unknown[]) => unknown>> = {
    "FeedbackManager.getFeedbackList": () => ({ msgs: records }),
    "FeedbackManager.upload": (name) => {
      uploads.push(String(name));
      return `https://drive.test/${String(name)}`;
    },
    "FeedbackManager.addFeedback": (record) => records.push({ ...(record as Sent), id: String(records.length) }) && { id: "1" },
    "FeedbackManager.getImage": () => "data:image/png;base64,AA==",
  };
  // The set is looked at on every call, so adding or deleting a name takes effect at once. A
  // method without an answer gives undefined rather than an error.
  const service = (method: string, args: readonly unknown[]): unknown => {
    if (failing.has(method)) throw new Error("failed on demand");
    return answers[method]?.(...args);
  };
  const page = await openTestPage(Feedback, { service });
  // Searches the whole document and not just the root, because dialogs may stand outside it.
  const find = (text: string) => [...document.querySelectorAll("button")].find((button) => button.textContent?.includes(text));
  // Waits until the button is there, as it may come only after an answer of the service.
  const press = (text: string) => vi.waitFor(() => (find(text) ?? expect.fail(`no "${text}"`)).click());
  const says = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text));
  return { ...page, records, failing, uploads, press, says };
}

function choose(root: HTMLElement, files: readonly File[]): void {
  const field = root.querySelector<HTMLInputElement>("input[type=file]")!;
  // A real file field takes nothing but a FileList, so a plain array has to be defined over its
  // property. It is configurable to let a test choose again.
  Object.defineProperty(field, "files", { value: files, configurable: true });
  Object.defineProperty(field, "value", { value: "", writable: true, configurable: true });
  field.dispatchEvent(new Event("change"));
}

const picture = (name: string, type = "image/png") => new File(["x"], name, { type });

test("what failed to go out stands as it was and goes out once, and a missing log doesn't undo it", async () => {
  const { root, records, failing, uploads, press, says } = await open();
  await press("提交反馈");
  const text = await vi.waitFor(() => root.querySelector("textarea") ?? expect.fail());
  text.value = "卡住了";
  text.dispatchEvent(new Event("input"));
  // One of the two is a GIF, which is refused with the message, while the PNG beside it is still
  // taken.
  choose(root, [picture("a.png"), picture("b.gif", "image/gif")]);
  await says("仅支持 10MB 以内的 PNG、JPEG 图片");
  expect(root.querySelectorAll("form img")).toHaveLength(1);

  // With both failing, the first attempt stops at the record; the log's failure shows only in the
  // second, when the record gets through.
  failing.add("FeedbackManager.addFeedback").add("FeedbackManager.uploadLog");
  await press("提交并上传日志");
  // The dialog must have stopped being busy before the next press, or the check below would look
  // at a half-finished attempt.
  await vi.waitFor(() => expect(document.querySelector("[aria-busy=true]")).toBeNull());
  expect([text.value, records.length]).toEqual(["卡住了", 0]);

  failing.delete("FeedbackManager.addFeedback");
  await press("提交并上传日志");
  await says("反馈已提交，但日志上传失败");
  expect(records).toMatchObject([
    { content: "卡住了", is_recurrent: true, function_id: 1, images: ["https://drive.test/a.png"] },
  ]);
  // Two attempts but one upload: the picture kept its address from the first.
  expect(uploads).toEqual(["a.png"]);

  await press("查看反馈记录");
  await press("卡住了");
  await vi.waitFor(() => expect(root.querySelectorAll("li img")).toHaveLength(1));
});

test("what was written and not sent is there when the window opens again, and once sent no more", async () => {
  // Each call opens a new window with a new service, so text that turns up again can't have come
  // from the records.
  const write = async () => {
    const page = await open();
    await page.press("提交反馈");
    return { ...page, field: await vi.waitFor(() => page.root.querySelector("textarea") ?? expect.fail()) };
  };
  const first = await write();
  first.field.value = "打不开";
  first.field.dispatchEvent(new Event("input"));
  // Lets pending work finish before the window goes, so that the text has been kept.
  await flushPromises();
  first.app.unmount();

  const second = await write();
  await vi.waitFor(() => expect(second.field.value).toBe("打不开"));
  await second.press("提交并上传日志");
  await second.says("反馈正在处理中");
  second.app.unmount();
  const third = await write();
  await flushPromises();
  // After the flush a kept text would have been filled in, so an empty field means that sending
  // has cleared it.
  expect(third.field.value).toBe("");
});

test("a list that can't be read is no empty one", async () => {
  // The list fails from the first read, so the window has to offer another try instead of saying
  // that there are no records.
  const { root, says } = await open(["FeedbackManager.getFeedbackList"]);
  await says("重试");
  expect(root.textContent).not.toContain("暂无反馈记录");
});
