import type { BoardEntry } from "@/renderer/pages/blackboard/boardStore";
import { toMs } from "@/renderer/pages/blackboard/useDateFormat";

type BoardGroup = {
  readonly itemAlias: "pub" | "sub" | "week";
  readonly itemName: string;
  readonly items: readonly BoardEntry[];
};

const quietMs = 21 * 86_400_000;
const initials = "*ABCDEFGHJKLMNOPQRSTWXYZ"; // no name is read with I, U or V
/** The first sign of each initial from "A" on, by its reading. */
const boundaries = "阿八嚓哒妸发旮哈讥咔垃妈拏噢妑七呥仨它穵夕丫帀".split("");
const marked = /^[`\-~!@#$^&*()=|{}':;,[\].<>/?《》？！￥…（）—【】‘“”；：。，、0-9]/;
const ideograph = /^[\u4E00-\u9FA5]/;
const order = new Intl.Collator("zh-CN");

/** The place of a name among the initials. Names that begin otherwise stand behind them all. */
function segmentOf(name: string): number {
  if (ideograph.test(name) || marked.test(name)) {
    const next = boundaries.findIndex((boundary) => order.compare(name, boundary) < 0);
    return next < 0 ? boundaries.length : next;
  }
  const initial = initials.indexOf(name.charAt(0).toUpperCase());
  return initial < 0 || name === "" ? initials.length : initial;
}

/** By how their names are read, whatever language they are in. */
export const pySegSort = (entries: readonly BoardEntry[]): readonly BoardEntry[] =>
  entries
    .map((entry) => ({ entry, segment: segmentOf(entry.info.name) }))
    .sort((one, other) => one.segment - other.segment || order.compare(one.entry.info.name, other.entry.info.name))
    .map(({ entry }) => entry);

/** As the left bar shows them: boards in which nobody writes any more stand last. */
export function handleData(entries: readonly BoardEntry[], now: number): readonly BoardGroup[] {
  const aliasOf = ({ info }: BoardEntry): BoardGroup["itemAlias"] => {
    if (now - toMs(info.lastpost_usec) >= quietMs) return "week";
    return info.is_all_memeber_blackboard ? "pub" : "sub";
  };
  const names = { pub: "全员", sub: "订阅", week: "近三周无新贴" };
  const sorted = pySegSort(entries);
  return (["pub", "sub", "week"] as const)
    .map((itemAlias) => ({
      itemAlias,
      itemName: names[itemAlias],
      items: sorted.filter((entry) => aliasOf(entry) === itemAlias),
    }))
    .filter(({ items }) => items.length > 0);
}
