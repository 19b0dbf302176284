/*
 * Chooses the classes of an entry's icon, where the first match decides: the two known folders by
 * id, then other folders, then online documents by type, and the rest by file name. Both getters
 * go through `iconOf` and differ in the picture of the file hub and in whether a link arrow may
 * appear.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { getDocIconClass, getFileIconClass } from "@/renderer/items/fileClasses";
import { isDir, isLettrio, isPollaro } from "@/renderer/items/fileItemRules";
import { useStore } from "@/renderer/platform/useStore";

type Pictured = Pick<UIFileItem, "id" | "type" | "name"> & Partial<Pick<UIFileItem, "isHerit">>;
type IconOptions = { readonly useLinkIcon?: boolean; readonly withPlaceholder?: boolean };

/** The picture of an entry. Two folders of the personal space have pictures of their own. */
export function useFileIcons() {
  const { folder } = useStore().state;
  // An unset path is empty and must not match an entry whose id is empty, too.
  const isOneOf = (id: string, known: string): boolean => known !== "" && id === known;

  const iconOf = (file: Pictured, size: number, hubClass: string, options: IconOptions): string => {
    if (isOneOf(file.id, folder.docDefaultPath)) return `nb_file nb_file_folder-doc${size}`;
    if (isOneOf(file.id, folder.filehubPath)) return `nb_file nb_file_${hubClass}${size}`;
    // Only an explicit false counts: without `isHerit` the folder stays plain.
    if (isDir(file)) return `nb_file nb_file_folder${file.isHerit === false ? "-private" : ""}${size}`;
    return isLettrio(file) || isPollaro(file) ? getDocIconClass(file.type, size, options) : getFileIconClass(file.name, size);
  };

  return {
    isDefaultDocFolder: ({ id }: Pick<UIFileItem, "id">): boolean => isOneOf(id, folder.docDefaultPath),
    isFilehubPath: ({ id }: Pick<UIFileItem, "id">): boolean => isOneOf(id, folder.filehubPath),
    // The caller's options come last and can override the link icon; the getter below puts its own
    // last.
    getIconClass: (file: Pictured, size = 24, options: IconOptions = {}): string =>
      iconOf(file, size, "folder-trans", { useLinkIcon: isLettrio(file), ...options }),
    getIconClassWithoutLink: (file: Pictured, size = 24, options: IconOptions = {}): string =>
      iconOf(file, size, "station", { ...options, useLinkIcon: false }),
  };
}
