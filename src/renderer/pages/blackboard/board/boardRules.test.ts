/*
 * Checks that reading a board's rules, laying the member's choice over them and writing them back
 * changes the chosen parts alone.
 */
import { expect, test } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { readRules, writeRules, type RuleChoice } from "@/renderer/pages/blackboard/board/boardRules";

/**
 * `has` and `sent` are pairs of post and reply type. Closing replies that were open turns 0 into
 * 2, whereas a board with reply type 1 keeps 1 when just its post type is changed.
 */
const cases: ReadonlyArray<{
  name: string;
  has: [post: number, reply: number];
  chosen: Partial<RuleChoice>;
  sent: [number, number];
}> = [
  { name: "kinds that the dialog doesn't offer stay", has: [1, 3], chosen: { leastWords: 5 }, sent: [1, 3] },
  { name: "replies stay as closed as they were", has: [1, 1], chosen: { postType: 2 }, sent: [2, 1] },
  { name: "replies are closed", has: [2, 0], chosen: { areRepliesOpen: false }, sent: [2, 2] },
  { name: "replies are opened", has: [3, 1], chosen: { areRepliesOpen: true }, sent: [3, 0] },
];

test.each(cases)("$name", ({ has: [post, reply], chosen, sent }) => {
  const info = {
    post_constraint: { constraint_type: post },
    reply_constraint: { constraint_type: reply },
  } as BlackboardInfo;
  const rules = writeRules(info, { ...readRules(info), ...chosen });
  expect([rules.post_constraint.constraint_type, rules.reply_constraint.constraint_type]).toEqual(sent);
});
