/*
 * Turns a board's constraints into the flat choice that the dialog edits, and a choice back into
 * the constraints that are sent. Writing needs the board as well, because the choice only tells
 * whether replies are open, not which closed type they had.
 */
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import type { BoardRules } from "@/common/contract/boardServices";

/** As the dialog shows them. */
export type RuleChoice = {
  /** 0 everybody, 2 managers and bots alone. Boards may have others, which can be kept. */
  readonly postType: number;
  readonly areRepliesOpen: boolean;
  readonly hasRules: boolean;
  readonly mustAttach: boolean;
  readonly leastWords: number;
};

const replyTypeOf = ({ reply_constraint }: BlackboardInfo): number => reply_constraint?.constraint_type ?? 0;

/**
 * A constraint that the board lacks reads as its open form: type 0, no rules, no attachment, no
 * least number of words.
 */
export const readRules = (info: BlackboardInfo): RuleChoice => ({
  postType: info.post_constraint?.constraint_type ?? 0,
  areRepliesOpen: replyTypeOf(info) === 0,
  hasRules: info.send_post_constraint?.type === 1,
  mustAttach: info.send_post_constraint?.must_add_attachment ?? false,
  leastWords: info.send_post_constraint?.lest_word_num ?? 0,
});

/** What was not changed goes back as it came. */
export function writeRules(info: BlackboardInfo, choice: RuleChoice): BoardRules {
  const { postType, areRepliesOpen, hasRules, mustAttach, leastWords } = choice;
  // Type 0 is falsy, so replies that were open close with 2, while a closed type such as 1 or 3 is
  // kept.
  const closedType = replyTypeOf(info) || 2;
  return {
    post_constraint: { constraint_type: postType },
    reply_constraint: { constraint_type: areRepliesOpen ? 0 : closedType },
    send_post_constraint: {
      type: hasRules ? 1 : 0,
      must_add_attachment: mustAttach,
      has_lest_word_num_limit: leastWords > 0,
      lest_word_num: leastWords,
    },
  };
}
