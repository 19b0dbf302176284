import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { mayDownload } from "@/renderer/items/mayDownload";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type Files = readonly UIFileItem[];

/** Which of the files may come to this machine: some may only be looked at. */
export function useDownloadRight() {
  const { Api } = usePlatform();
  const { status } = useStore().state;
  const messages = useMessages();

  /** By the files' ids. Those that are closed to the member are not in it. */
  async function readRights(files: Files, isLocal: boolean): Promise<ReadonlyMap<string, boolean>> {
    const ids = files.flatMap(({ id }) => id || []);
    const roles = (await Api.getFileRoleInfo(ids, { isLocal })) ?? [];
    return new Map(roles.map(({ file_id, role_info_simple_json: role }) => [file_id, mayDownload(role)]));
  }

  const tellForbidden = (): void => void messages.tips({ type: "error", message: "当前权限无法下载" });

  /** Those that the server refuses; none when it can't be asked. */
  async function findForbidden(files: Files): Promise<Files> {
    const rights = files.length > 0 ? await readRights(files, false).catch(() => undefined) : undefined; // logged by the client
    return rights ? files.filter(({ id }) => !rights.get(id)) : [];
  }

  /** Leaves out the others, and says why. What is stored allows at once, but only the server refuses. */
  async function keepDownloadable(files: Files, takeForbidden: (files: Files) => void = tellForbidden): Promise<Files> {
    const stored = await readRights(files, true).catch(() => new Map<string, boolean>()); // logged by the client
    const doubtful = files.filter(({ id }) => !stored.get(id));
    if (doubtful.length === 0) return files;
    try {
      const rights = await readRights(doubtful, false);
      const allowed = files.filter(({ id }) => stored.get(id) || rights.get(id));
      if (allowed.length < files.length) takeForbidden(files.filter((file) => !allowed.includes(file)));
      return allowed;
    } catch {
      // Whoever knows that they are offline gets the file as soon as the server is back, if it allows that.
      const allowed = files.filter(({ id }) => stored.get(id) ?? !status.onLine);
      if (allowed.length < files.length) messages.toast({ type: "error", message: "当前网络不可用，请检查网络" });
      return allowed;
    }
  }

  return { findForbidden, keepDownloadable };
}
