/*
 * Checks which posts stand under their author's last one without a name of their own. Each row
 * gives posts with their seconds and says for each whether it is merged at an interval of 60.
 */
import { expect, test } from "vitest";
import type { BlackboardPost } from "@/common/contract/boardRecords";
import { mergeByTime } from "@/renderer/pages/blackboard/list/mergeByTime";

type Given = Partial<BlackboardPost> & { readonly at: number };
const post = ({ at, ...fields }: Given): BlackboardPost =>
  ({ creator: "1", createus: String(BigInt(at) * 1_048_576n), flag: 0, ...fields }) as BlackboardPost;

// Exactly 60 seconds still merges, 61 do not. A deleted post in the middle is passed over: the
// third is measured against the first.
test.each<[string, Given[], boolean[]]>([
  ["within the interval, and beyond it", [{ at: 0 }, { at: 60 }, { at: 121 }], [false, true, false]],
  ["another member", [{ at: 0 }, { at: 1, creator: "2" }], [false, false]],
  ["after a post with replies", [{ at: 0, feature: { replynums: 1 } }, { at: 1 }], [false, false]],
  ["after a notice", [{ at: 0, contenttype: 3 }, { at: 1 }], [false, false]],
  ["after folded posts", [{ at: 0, contenttype: 8 }, { at: 1 }], [false, false]],
  ["over a deleted post", [{ at: 0 }, { at: 1, creator: "2", flag: 3 }, { at: 2 }], [false, false, true]],
])("%s", (_name, given, expected) => {
  const list = given.map(post);
  const merged = mergeByTime(list, 60);
  expect(list.map((entry) => merged.has(entry))).toEqual(expected);
});
