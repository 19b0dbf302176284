/*
 * Checks who may write posts and replies in a board, and which hint the empty editor shows. A
 * table runs the constraint types past the board's creator, a team administrator and an outsider,
 * with the same constraint on posts and replies. A second test covers the rules of posts.
 */
import { expect, test } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { createI18n } from "@/renderer/i18n/i18n";
import { getPostAuth } from "@/renderer/pages/blackboard/getPostAuth";

const { translate } = createI18n();
const board = (rules: Partial<BlackboardInfo>): BlackboardInfo =>
  ({ creator_vid: "1", team_info: { teamid: "7", team_name: "", admins: ["2"] }, ...rules }) as BlackboardInfo;

// Type 3 shuts out managers as well. Type 9 has no refusal text, and without one the board counts
// as open.
test.each([
  { type: undefined, managers: true, others: true },
  { type: 0, managers: true, others: true },
  { type: 1, managers: true, others: false },
  { type: 2, managers: true, others: false },
  { type: 3, managers: false, others: false },
  { type: 9, managers: true, others: true },
])("constraint $type lets managers write: $managers, others: $others", ({ type, managers, others }) => {
  const constraint = type === undefined ? undefined : { constraint_type: type };
  const info = board({ post_constraint: constraint, reply_constraint: constraint });
  // In order: the creator, an administrator of the team, and somebody who is neither.
  const may = ["1", "2", "3"].map((vid) => {
    const { postAuth, replyAuth } = getPostAuth(info, vid, translate);
    expect(replyAuth.showReplyInput).toBe(postAuth.showInput);
    expect(replyAuth.replyTips === "").toBe(replyAuth.showReplyInput);
    return postAuth.showInput;
  });
  expect(may).toEqual([managers, managers, others]);
});

test("the hint names the rules of posts, and rules that are switched off ask nothing", () => {
  const rules = { must_add_attachment: true, lest_word_num: 10 };
  const hint = (type: number): object =>
    getPostAuth(board({ send_post_constraint: { type, ...rules } }), "3", translate).postAuth;
  expect(hint(1)).toMatchObject({ postTips: "至少10个字，需要附件", img: true, wordNum: 10 });
  // The rules are still filled in here, but they count only under type 1.
  expect(hint(0)).toMatchObject({ postTips: "发布新帖子", img: false, wordNum: 0 });
});
