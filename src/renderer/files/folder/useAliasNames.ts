/*
 * Looks up the names and companies of members and puts both into the store. Ids from rows,
 * together with the member's own, pass through a filter that drops those already asked for; the
 * arrival of the directory sends all of them once more. A failed request makes its ids free to be
 * asked again with the next rows.
 */
import type { FileRow } from "@/common/contract/fileRow";
import type { UserCorpInfo } from "@/common/store/modules/aliasName";
import type { DirectoryEntry } from "@/renderer/platform/api/halyx";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const talkoraUser = 4;
const partnerUser = 2;

/**
 * A partner without a company name does not count as external, as there would be no name to show
 * for it.
 */
const corpInfoOf = ({ userType, corpName = "" }: DirectoryEntry): UserCorpInfo => ({
  isTkUser: userType === talkoraUser,
  isExternalUser: userType === partnerUser && corpName !== "",
  externalCorpName: corpName,
});

/** Asks what the members are called whose ids stand in rows, and where they belong. */
export function useAliasNames() {
  const { Api, EventsCenter, Logic } = usePlatform();
  const store = useStore();
  const logger = new Logger("useAliasNames");
  const asked = new Set<string>();

  /** Nobody waits for it: the names that the rows bring show until then. */
  function getAliasNameMapData(rows: ReadonlyArray<Pick<FileRow, "update_vid" | "creater_vid">>): void {
    const ids = new Set([readOwnId(), ...rows.flatMap((row) => [row.update_vid, row.creater_vid])]);
    ask([...ids].filter((id) => id && !asked.has(id)));
  }
  // On a new machine the directory arrives only after the first rows.
  useShellEvent(EventsCenter.getPartySuccess, () => ask([...asked]));

  const readOwnId = (): string => String(store.state.account.corpItem.vid ?? Logic.getCorpInfo().vid);

  function ask(ids: readonly string[]): void {
    if (ids.length === 0) return;
    // Marked before the answer comes, so that rows read in the meantime do not ask for the same
    // ids again.
    for (const id of ids) asked.add(id);
    load(ids, readOwnId()).catch((error: unknown) => {
      // Without this, one failure would keep these ids out of every later call that brings rows.
      for (const id of ids) asked.delete(id);
      logger.warn("the names of members could not be had", error);
    });
  }

  async function load(ids: readonly string[], ownId: string): Promise<void> {
    const members = await Api.getMemberInfoList({ type: 1, list: ids });
    const names = members.map((member) => [member.userId ?? "", member.shortName || member.name] as const);
    const infos = members.map((member) => [member.userId ?? "", corpInfoOf(member)] as const);
    // The own entry goes in twice: with own id "7", the entries 7: "A" and 8: "B" become 7: "A",
    // 8: "B" and __myself: "A". If the answer lacks the own id, there is no `__myself` either.
    const withOwn = <Value>(entries: ReadonlyArray<readonly [string, Value]>): Record<string, Value> =>
      Object.fromEntries([...entries, ...entries.filter(([id]) => id === ownId).map(([, own]) => ["__myself", own] as const)]);
    store.commit("updateAliasNameMap", withOwn(names));
    store.commit("updateUserCorpInfoMap", withOwn(infos));
  }

  return { getAliasNameMapData };
}
