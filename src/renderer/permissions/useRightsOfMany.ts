import type { RoleInfo } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { usePlatform } from "@/renderer/platform/platform";

/** For so many at once the server is asked. */
const lotSize = 500;
/** So long what nobody here knows may take, before the known part is told alone. */
const patienceMs = 500;

type Roles = ReadonlyMap<string, RoleInfo>;

/** What the member may do with the files of a selection, however large it is. */
export function useRightsOfMany() {
  const { Api } = usePlatform();

  return {
    /**
     * Tells what is stored, then what the server says. While that can't be reached, the stored rights hold. `isWaiting`: those of
     * some files are not known yet.
     */
    async readRights(
      files: readonly UIFileItem[],
      signal: AbortSignal,
      tell: (roles: Roles, isWaiting: boolean) => void,
    ): Promise<void> {
      const ids = files.flatMap(({ id }) => id || []); // files on their way up have none yet
      const roles = new Map<string, RoleInfo>();
      const read = async (lot: readonly string[], isLocal: boolean): Promise<void> => {
        const answer = (await Api.getFileRoleInfo(lot, { isLocal })) ?? [];
        for (const id of lot) roles.delete(id);
        for (const { file_id, role_info_simple_json } of answer) roles.set(file_id, role_info_simple_json);
      };
      const tellKnown = (isWaiting = false): void => {
        if (!signal.aborted) tell(new Map(roles), isWaiting);
      };

      await read(ids, true).catch(() => {}); // logged by the client, as below
      const isComplete = roles.size === ids.length;
      if (isComplete) tellKnown();
      const timer = isComplete ? undefined : setTimeout(() => tellKnown(true), patienceMs);
      try {
        for (let from = 0; from < ids.length && !signal.aborted; from += lotSize)
          await read(ids.slice(from, from + lotSize), false);
      } catch {
        // what is stored holds
      }
      clearTimeout(timer);
      tellKnown();
    },
  };
}
