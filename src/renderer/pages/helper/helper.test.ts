/*
 * Tests the support chat through its page, with the service calls answered by the tests
 * themselves. The first follows a message from failure to a second delivery, the second sends
 * while the list can't be read.
 */
import { expect, test, vi } from "vitest";
import { SupportAuthor, SupportContent } from "@/common/wire/feedback";
import Helper from "@/renderer/pages/helper/Helper.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

const message = { time: 5, content_type: SupportContent.text, deal_user: "小云", image_url: "", deal_status: 1, pid: "0" };

test("a message that has failed goes out by its mark, and stands there once; markup in a text is text", async () => {
  const kept = [{ ...message, id: "1", msg_type: SupportAuthor.support as number, content: "<b>你好</b>" }];
  let isOffline = true;
  const answers: Readonly<Record<string, (query: any) => unknown>> = {
    "FeedbackManager.getList": ({ after = "0" }) => ({ msgs: kept.filter(({ id }) => Number(id) > Number(after)), unread: 0 }),
    "FeedbackManager.addcase": ({ content }) => {
      // Thrown before anything is kept, so the failed attempt leaves no message on the server's
      // side.
      if (isOffline) throw new Error("offline");
      kept.push({ ...message, id: "2", msg_type: SupportAuthor.member, content });
      return { id: "2" };
    },
  };
  const { root } = await openTestPage(Helper, { service: (method, [query]) => answers[method]?.(query) });
  // `textContent` tells markup from text: had the `<b>` been parsed, this would give "你好" without
  // the tags.
  const bubbles = () => [...root.querySelectorAll(".nb_chatBubble p")].map(({ textContent }) => textContent);
  await vi.waitFor(() => expect(bubbles()).toEqual(["<b>你好</b>"]));

  const field = root.querySelector("textarea")!;
  field.value = "卡住了";
  field.dispatchEvent(new Event("input"));
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  // `expect.fail` throws, which makes `waitFor` try again; a plain null would count as success and
  // end the wait.
  const again = await vi.waitFor(() => root.querySelector<HTMLElement>(".nb_chatBubble button") ?? expect.fail());
  // Must come before the click, or the second attempt fails as well.
  isOffline = false;
  again.click();
  await vi.waitFor(() => expect(kept).toHaveLength(2));
  kept.push({ ...message, id: "3", msg_type: SupportAuthor.support, content: "收到" });
  await vi.waitFor(() => {
    // Reading takes time, so the focus is sent on each try until the news shows. Message 2 is on
    // the server by now too, yet may appear only once.
    window.dispatchEvent(new Event("focus"));
    expect(bubbles()).toEqual(["<b>你好</b>", "卡住了", "收到"]);
  });
  expect(root.querySelector(".nb_chatBubble button")).toBeNull();
});

test("what the member sends is there, also when the earlier messages can't be read", async () => {
  const { root } = await openTestPage(Helper, {
    service: (method) => {
      if (method === "FeedbackManager.addcase") return { id: "2" };
      if (method === "FeedbackManager.getList") throw new Error("offline");
      return undefined;
    },
  });
  await vi.waitFor(() => expect(root.textContent).toContain("内容加载失败"));
  const field = root.querySelector("textarea")!;
  field.value = "卡住了";
  field.dispatchEvent(new Event("input"));
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  await vi.waitFor(() => expect(root.querySelector(".nb_chatBubble p")?.textContent).toBe("卡住了"));
  // A successful send must not hide that the earlier messages are missing.
  expect(root.textContent).toContain("内容加载失败");
});
