import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import { useI18n } from "@/renderer/i18n/i18n";
import { FileType } from "@/renderer/items/DriveConstants";
import { formatFile } from "@/renderer/items/formatFile";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { translateSpaceName } from "@/renderer/templateFilters";

/** Where a document lies in the drive; the first three are the file there, its folder and its space. */
export type DrivePlace = Pick<UIFileItem, "id" | "parentId" | "topId"> & {
  /** "Nimbra/<space>/<folder>", for the member. */
  readonly relativePath: string;
};

/** The way from the space down to the document. */
type ServerPlace = { readonly pair_items?: ReadonlyArray<{ readonly id: string; readonly name: string }> };
type ServerPlaces = { readonly items?: readonly ServerPlace[]; readonly time?: string | number };

const originals: readonly number[] = [FileType.kEntryWordV2, FileType.kEntryExcelV2];

/** Finds where the documents of a list lie in the drive. */
export function useDrivePlaces() {
  const { Api, invoke, Logic } = usePlatform();
  const { folder } = useStore().state;
  const { translate } = useI18n();
  const logger = new Logger("renderer/pages/lettrio/Home");

  const nameOf = (path: string): string => `${translate("Nimbra")}/${translateSpaceName(path, translate)}`;
  const isOwnSpace = (spaceId: string): boolean => folder.spaceList.some(({ id }) => id === spaceId);

  const fromServer = (places: readonly ServerPlace[]): readonly DrivePlace[] =>
    places.flatMap(({ pair_items: way = [] }) => {
      const [space, parent, document] = [way[0], way.at(-2), way.at(-1)];
      if (!space || !parent || !document || !isOwnSpace(space.id)) return [];
      const path = way.slice(0, -1).map(({ name }) => name).join("/"); // prettier-ignore
      return [{ topId: space.id, parentId: parent.id, id: document.id, relativePath: nameOf(path) }];
    });

  /** Nothing for a record that has never heard of them. */
  function readPlaces({ docPathList }: UIFileItem): readonly ServerPlace[] | undefined {
    try {
      const { items, time } = JSON.parse(docPathList || "{}") as ServerPlaces;
      return time && Number(time) !== 0 ? (items ?? []) : undefined;
    } catch {
      return undefined;
    }
  }

  async function findStored({ doc_id, creatorVid }: UIFileItem): Promise<readonly DrivePlace[]> {
    const files = ((await Api.getDocPathListByDocId(doc_id)) ?? []).map((row) => formatFile(row));
    const isLink = ({ type }: UIFileItem): number => Number(!originals.includes(type));
    const places = files.toSorted((one, other) => isLink(one) - isLink(other));
    if (places.length > 0)
      return places.map(({ id, parentId, topId, relativePath = "" }) => ({
        id,
        parentId,
        topId,
        relativePath: nameOf(relativePath),
      }));
    // What a member has made and put nowhere lies at the top of their own space.
    const own = folder.spaceList.find(({ type }) => type === SpaceType.spaceSelf);
    const isOwn = creatorVid === String(Logic.getCorpInfo().vid);
    return own && isOwn ? [{ id: "", parentId: own.id, topId: own.id, relativePath: nameOf(own.name) }] : [];
  }

  return {
    /** As far as this machine knows. */
    async findDrivePlaces(document: UIFileItem): Promise<readonly DrivePlace[]> {
      const told = readPlaces(document);
      return told ? fromServer(told) : findStored(document);
    },
    /** The server's word; nothing when it can't be had. */
    async askDrivePlaces(documentId: string): Promise<readonly DrivePlace[] | undefined> {
      const answer = await invoke("FileManager.getDocPathInDrive", documentId).catch((error: unknown) => {
        logger.warn("the places of a document are not known", error);
        return undefined;
      });
      return answer ? fromServer(answer.doc_path_list.items as readonly ServerPlace[]) : undefined;
    },
  };
}
