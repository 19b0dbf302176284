/*
 * Drives the copy dialog on an opened board page with a fake service, through a missing choice, a
 * post with too few words, a refused request and a successful repeat. The steps share one dialog
 * and build on each other, so their order matters.
 */
import { flushPromises } from "@vue/test-utils";
import { h } from "vue";
import { expect, test, vi } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import CarbonCopyDialog from "@/renderer/pages/blackboard/post/CarbonCopyDialog.vue";
import { samplePost } from "@/renderer/pages/blackboard/post/post.fixture";

const board = (blackboard_id: string, name: string, more: Partial<BlackboardInfo> = {}): BlackboardInfo =>
  ({ blackboard_id, name, creator_vid: "9", is_private: 0, ...more }) as BlackboardInfo;

test("a post is copied to a board that is found by how its name is read, when the board takes so few words", async () => {
  const sent: unknown[] = [];
  const close = vi.fn<() => void>();
  // The member is "7", so this list lets them write here; the other boards carry no list, which
  // counts as belonging.
  const source = board("1", "source", { follow_vids: { vids: ["7", "8"] } });
  const strict = board("2", "班车路线", { send_post_constraint: { type: 1, must_add_attachment: false, lest_word_num: 1 } });
  const post = samplePost();
  let fails = true;
  await openBoardPage(() => h(CarbonCopyDialog, { quoteItem: post, blackboardInfo: source, onClose: close }), {
    service(method, [record]) {
      if (!method.endsWith("createBlackBoardPost")) return undefined;
      // Recorded before the refusal, so that the failed attempt can be compared with the repeat.
      sent.push(record);
      if (fails) throw -1;
      return { postid: "12" };
    },
    prepare({ store }) {
      store.commit("setWHOAMI", "7");
      // The archived board's name also begins with the sound "ban". It is not writable, which
      // leaves the single option that `choose` waits for.
      for (const info of [source, strict, board("3", "班会", { is_archived: true })])
        store.commit("addBlackboardToList", { info });
    },
  });
  const field = document.querySelector<HTMLInputElement>(".carbon_copy input")!;
  const choose = async (typed: string): Promise<void> => {
    field.focus();
    field.value = typed;
    field.dispatchEvent(new Event("input", { bubbles: true }));
    await vi.waitFor(() => expect(document.querySelectorAll("[role=option]")).toHaveLength(1));
    document.querySelector<HTMLElement>("[role=option]")!.click();
    await flushPromises();
  };
  const send = async (): Promise<void> => {
    document.querySelector<HTMLElement>(".nb_dialog_footer .nb_btn_Blue")!.click();
    await flushPromises();
  };
  await send();
  expect(document.body.textContent).toContain("选择转发的dez");
  await choose("ban");
  expect(field.value).toBe("班车路线");
  await send();
  expect(document.body.textContent).toContain("发帖必须1字以上，当前0字");
  // The board wants one word and the text has none, so the dialog stops before any request.
  expect(sent).toEqual([]);

  await choose("source");
  await send();
  expect(document.body.textContent).toContain("发送失败");
  expect(close).not.toHaveBeenCalled();
  fails = false;
  await send();
  expect(close).toHaveBeenCalledOnce();
  expect(sent[1]).toEqual(sent[0]); // the server knows it again
  const { follow_vids: _members, ...blackboard_info } = source;
  expect(sent[0]).toMatchObject({ blackid: "1", cc_quote_post_info: { cc_quote_post: post, blackboard_info } });
  // `toMatchObject` overlooks additional keys, so the absence of the member list needs its own
  // check.
  expect(JSON.stringify(sent[0])).not.toContain("follow_vids");
});
