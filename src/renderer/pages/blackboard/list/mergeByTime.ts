import { PostFlag, PostKind, type BlackboardPost } from "@/common/contract/boardRecords";
import { isGone } from "@/renderer/pages/blackboard/post/isGone";

const unitsInSecond = 1_048_576n;
/** Notices stand by themselves, and so does the line of folded posts: nobody's name stands above it. */
const alone: ReadonlySet<number | undefined> = new Set([3, 4, 5, PostKind.foldGroup]);

const secondsOf = ({ createus }: BlackboardPost): number => Number(BigInt(createus || "0") / unitsInSecond);

/** The entries that stand below their author's last one without a name of their own. `interval` is in seconds. */
export function mergeByTime(list: readonly BlackboardPost[], interval: number): ReadonlySet<BlackboardPost> {
  const merged = new Set<BlackboardPost>();
  let before = list[0];
  for (const [index, entry] of list.entries()) {
    if (index === 0 || !before) continue;
    if (isGone(entry) && index < list.length - 1) continue;
    const isApart =
      entry.creator !== before.creator ||
      secondsOf(entry) - secondsOf(before) > interval ||
      alone.has(before.contenttype) ||
      (before.feature?.replynums ?? 0) > 0 ||
      Boolean(before.quotepostid) ||
      (before.flag === PostFlag.DELETE_FLAG && !merged.has(before));
    if (!isApart) merged.add(entry);
    before = entry;
  }
  return merged;
}
