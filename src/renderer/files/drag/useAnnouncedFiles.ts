import type { UIFileItem } from "@/common/contract/uiFileItem";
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
    /** Of the ids, those that were announced. */
    findAnnounced: (ids: readonly string[]): readonly UIFileItem[] => announced.filter(({ id }) => id !== "" && ids.includes(id)),
  };
}
