import { onScopeDispose, shallowRef, watch, type ShallowRef } from "vue";
import type { FileAuthSetting } from "@/common/contract/fileAuthManager";
import type { RoleInfo } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { mayDownload } from "@/renderer/items/mayDownload";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

export type FileFacts = {
  /** What the member may do with it. */
  readonly operations: readonly number[];
  readonly mayDownload: boolean;
  readonly isMarked: boolean;
};

/** So long a file waits for what the server says about it. Then it shows, and has its watermark until the answer comes. */
const patienceMs = 2_000;
/** The server tells of a change a moment before its lists have it. */
const settleMs = 1_000;

/** The file's own setting, that of its space, and what the company forces: any of them is enough. */
const isMarked = ({ share_auth: file, space_info: space }: FileAuthSetting): boolean => {
  const { enable_watermark, enable_watermark_admin } = space?.auth_list?.secure_setting ?? {};
  return [file?.show_water_mark, file?.show_water_mark_admin, enable_watermark, enable_watermark_admin].includes(true);
};

/** What can't be read grants nothing. */
const rightsOf = (role: RoleInfo | undefined): Pick<FileFacts, "operations" | "mayDownload"> => ({
  operations: role?.allow_operations ?? [],
  mayDownload: role !== undefined && mayDownload(role),
});

/** What has to be known of a file before anything of it shows. Nothing is told of one that is not known yet. */
export function useFileFacts(file: () => Pick<UIFileItem, "id" | "topId"> | undefined) {
  const { Api, EventsCenter } = usePlatform();
  const logger = new Logger("renderer/preview/useFileFacts");
  const facts = shallowRef<FileFacts>();
  /** Of this window's files: whoever comes back to one does not wait again. */
  const known = new Map<string, FileFacts>();

  async function ask(id: string): Promise<FileFacts> {
    const setting = await Api.getFileAuthSetting({ id, isNormalFile: true });
    if (!setting) throw new Error("nobody has answered");
    const found = { ...rightsOf(setting.role_info), isMarked: isMarked(setting) };
    known.set(id, found);
    return found;
  }

  /** As far as it is stored. */
  async function guess(id: string): Promise<FileFacts> {
    const roles = await Api.getFileRoleInfo([id], { isLocal: true }).catch(() => undefined); // logged by the client
    return { ...rightsOf(roles?.[0]?.role_info_simple_json), isMarked: true };
  }

  watch(
    () => file()?.id,
    async (id, _before, onCleanup) => {
      facts.value = id ? known.get(id) : undefined;
      if (!id) return;
      let isOver = false;
      const goOnWithout = async (): Promise<void> => {
        const guessed = await guess(id);
        if (!isOver) facts.value ??= guessed;
      };
      const timer = setTimeout(() => void goOnWithout(), patienceMs);
      onCleanup(() => {
        isOver = true;
        clearTimeout(timer);
      });
      try {
        const found = await ask(id);
        if (!isOver) facts.value = found;
      } catch (error) {
        logger.warn("rights and watermark of the file are not known", error);
        await goOnWithout();
      } finally {
        clearTimeout(timer);
      }
    },
    { immediate: true },
  );

  /** Colleagues may have changed what the member may do there. What can't be read now stays as it was. */
  async function askAgain(): Promise<void> {
    known.clear();
    const { id } = file() ?? {};
    const found = id && (await ask(id).catch(() => undefined)); // logged by the client
    if (found && file()?.id === id) facts.value = found;
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));
  useShellEvent(EventsCenter.receiveNotice, (_event, spaceId) => {
    if (spaceId !== file()?.topId) return;
    clearTimeout(timer);
    timer = setTimeout(() => void askAgain(), settleMs);
  });

  return {
    facts: facts as Readonly<ShallowRef<FileFacts | undefined>>,
    /** The member is about to go there. Nothing when the server does not say it: it is asked again. */
    prepare: async (id: string): Promise<FileFacts | undefined> => known.get(id) ?? ask(id).catch(() => undefined),
  };
}
