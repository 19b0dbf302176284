import type { I18n } from "@/renderer/i18n/i18n";
import type { BoardEntry } from "@/renderer/pages/blackboard/boardStore";
import { handleData as groupBoards, pySegSort } from "@/renderer/pages/blackboard/frame/boardGroups";
import { getPostAuth } from "@/renderer/pages/blackboard/getPostAuth";

type CopyGroup = { readonly itemAlias: string; readonly itemName: string; readonly items: readonly BoardEntry[] };

/** Where the member may write posts. Lists hold the boards that they belong to, without their members. */
export const writableBoards = (boards: readonly BoardEntry[], vid: string, translate: I18n["translate"]): readonly BoardEntry[] =>
  boards.filter(
    ({ info }) =>
      !info.is_archived && (info.follow_vids?.vids.includes(vid) ?? true) && getPostAuth(info, vid, translate).postAuth.showInput,
  );

/** All of them, that of the last time first. */
export function handleData(boards: readonly BoardEntry[], lastId: string | undefined, now: number): readonly CopyGroup[] {
  const isLast = ({ info }: BoardEntry): boolean => info.blackboard_id === lastId;
  const last = boards.filter(isLast);
  const others = groupBoards(
    boards.filter((entry) => !isLast(entry)),
    now,
  );
  return last.length > 0 ? [{ itemAlias: "last", itemName: "上次选中", items: last }, ...others] : others;
}

/** Those that a typed text means, by their names or how these are read. */
export function matchBoards(
  boards: readonly BoardEntry[],
  typed: string,
  readName: (name: string) => string,
): readonly CopyGroup[] {
  const wanted = typed.toLowerCase();
  const items = boards.filter(
    ({ info: { name } }) => name.toLowerCase().includes(wanted) || readName(name).includes(wanted.replace(/\s/g, "")),
  );
  return items.length > 0 ? [{ itemAlias: "matched", itemName: "", items: pySegSort(items) }] : [];
}
