import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import { useStore } from "@/renderer/platform/useStore";

type Files = readonly UIFileItem[];

/** In the member's own space the folder for new documents stands above all others, whatever the order. */
export function useDocDefaultFolder() {
  const { folder } = useStore().state;
  const isPersonal = (spaceId: string): boolean =>
    folder.spaceList.some(({ id, type }) => id === spaceId && type === SpaceType.spaceSelf);

  return function putDocDefaultFolderFirst(files: Files, spaceId: string): Files {
    const { docDefaultPath } = folder;
    const found = docDefaultPath && isPersonal(spaceId) ? files.find(({ id }) => id === docDefaultPath) : undefined;
    return found && found !== files[0] ? [found, ...files.filter((file) => file !== found)] : files;
  };
}
