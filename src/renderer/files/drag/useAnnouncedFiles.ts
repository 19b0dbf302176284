import type { UIFileItem } from "@/common/contract/uiFileItem";
import { noteTaken } from "@/renderer/files/drag/takenFiles";
import { ownDragType } from "@/renderer/files/operations/useDropZone";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** What a window of ours has last said that it drags or has copied. Any other page could drag what looks the same. */
export function useAnnouncedFiles() {
  const { EventsCenter, Logic } = usePlatform();
  let announced: readonly UIFileItem[] = [];
  useShellEvent(EventsCenter.updateDragMoveFileInfos, (_event, files) => {
    announced = files === "" ? [] : (JSON.parse(files) as readonly UIFileItem[]);
  });
  return {
    announce: (files: readonly UIFileItem[]): void => {
      announced = files;
      void Logic.boardcastDragMoveFileInfos(files);
    },
    /** Those that a drop brings and that were announced. */
    findAnnounced: (dataTransfer: DataTransfer | null): readonly UIFileItem[] => {
      const ids = readIds(dataTransfer);
      const found = announced.filter(({ id }) => id !== "" && ids.includes(id));
      if (found.length > 0) noteTaken();
      return found;
    },
  };
}

function readIds(dataTransfer: DataTransfer | null): readonly unknown[] {
  try {
    const ids: unknown = JSON.parse(dataTransfer?.getData(ownDragType) ?? "");
    return Array.isArray(ids) ? ids : [];
  } catch {
    return [];
  }
}
