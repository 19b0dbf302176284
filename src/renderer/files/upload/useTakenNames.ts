import { defineAsyncComponent } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { foldName } from "@/common/foldName";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import { isDir, isOnline } from "@/renderer/items/fileItemRules";
import { formatFile } from "@/renderer/items/formatFile";
import type { NameAnswer } from "@/renderer/files/upload/FileOperationConflictDialog.vue";
import { usePlatform } from "@/renderer/platform/platform";

const FileOperationConflictDialog = defineAsyncComponent(() => import("@/renderer/files/upload/FileOperationConflictDialog.vue"));

type Kind = "folder" | "file" | "document";
/** What is to come into a folder. */
export type Newcomer = { readonly name: string; readonly kind: Kind };

export const kindOf = (file: UIFileItem): Kind => (isDir(file) ? "folder" : isOnline(file) ? "document" : "file");

/** Finds in a folder what has the names of newcomers, and asks what is to happen. */
export function useTakenNames() {
  const { invoke } = usePlatform();
  const { openDialog } = useDialogs();

  /** The questions on view, by the files that they are about. */
  const asked = new Set<string>();

  return {
    findNamesakes: async (folderId: string, names: readonly string[]): Promise<readonly UIFileItem[]> =>
      ((await invoke("FileManager.getNamesakes", folderId, names)) ?? []).map((row) => formatFile(row)),

    /** Who pastes once more before the answer is not asked the same again. */
    ask: async (conflictFileList: readonly UIFileItem[]): Promise<NameAnswer> => {
      const key = conflictFileList.map(({ fileItemId }) => fileItemId).join();
      if (asked.has(key)) return "cancel";
      asked.add(key);
      const answer = await new Promise<NameAnswer>((resolve) =>
        openDialog(FileOperationConflictDialog, { conflictFileList, onAnswer: resolve }),
      );
      asked.delete(key);
      return answer;
    },
  };
}

/**
 * Who could take whose place: like replaces like, and each only one. All others stand beside what is there, with a number that the
 * server gives them.
 */
export function pairNamesakes<New extends Newcomer>(
  newcomers: readonly New[],
  namesakes: readonly UIFileItem[],
): ReadonlyMap<New, UIFileItem> {
  const left = new Set(namesakes);
  const pairs = new Map<New, UIFileItem>();
  for (const spell of [(name: string): string => name, foldName]) {
    const free = new Map<string, UIFileItem[]>();
    for (const file of left) {
      const key = `${kindOf(file)} ${spell(file.name)}`;
      free.set(key, [...(free.get(key) ?? []), file]);
    }
    for (const newcomer of newcomers) {
      const found = pairs.has(newcomer) ? undefined : free.get(`${newcomer.kind} ${spell(newcomer.name)}`)?.pop();
      if (!found) continue;
      left.delete(found);
      pairs.set(newcomer, found);
    }
  }
  return pairs;
}
