import { computed, shallowReactive, shallowRef } from "vue";
import type { FolderListing } from "@/common/contract/fileListFetcher";
import type { PathSegment } from "@/common/contract/fileManager";
import type { FileRow } from "@/common/contract/fileRow";
import type { FolderTarget, UIFileItem } from "@/common/contract/uiFileItem";
import { DriveResult } from "@/common/wire/results";
import { isDir, isLocalUpload } from "@/renderer/items/fileItemRules";
import type { Directory } from "@/renderer/files/folder/FolderView";
import { inTurn } from "@/renderer/files/folder/inTurn";

/** What a click chooses. */
export type SelectType = "dir" | "file" | "all";

export type PickerParts = {
  /** The first `count` rows, or all for 0: as they are stored, or once the server has brought the store up to date. */
  readonly listFolder: (folder: Directory, isLocal: boolean, count: number) => Promise<FolderListing | undefined>;
  /** Items for the rows; those that are known already stay the same objects. */
  readonly toItems: (rows: readonly FileRow[], known: readonly UIFileItem[]) => readonly UIFileItem[];
  /** What the member may do in a folder or space, or with a file. */
  readonly readRights: (id: string) => Promise<readonly number[]>;
  readonly selectType: SelectType;
  readonly mutliSelect?: boolean;
  /** Folders that can't be opened, for they are on their way themselves. */
  readonly barredIds?: ReadonlySet<string>;
};

const pageSize = 50;
const unknownFailure = -1;
const placeOf = ({ topId, id, folderid }: FolderTarget): Directory => ({ topId, id: folderid || id || topId });

/** The way through spaces and folders to what the member chooses. */
export function createPicker({
  listFolder,
  toItems,
  readRights,
  selectType,
  mutliSelect = false,
  barredIds = new Set(),
}: PickerParts) {
  /** The folder on view; without one the spaces are. */
  const directory = shallowRef<Directory>();
  const path = shallowRef<readonly PathSegment[]>([]);
  const stored = shallowRef<readonly UIFileItem[]>([]);
  /** Folders that the member has made here. They stand first, where they appeared. */
  const made = shallowRef<readonly UIFileItem[]>([]);
  const isWhole = shallowRef(false);
  const rows = computed(() => {
    const madeIds = new Set(made.value.map(({ id }) => id));
    const known = failure.value === 0 || isWhole.value ? stored.value : [];
    return [...made.value, ...known.filter(({ id }) => !madeIds.has(id))];
  });
  const hasMore = shallowRef(false);
  const isLoading = shallowRef(false);
  const failure = shallowRef(0);
  const rights = shallowReactive(new Map<string, readonly number[]>());
  const chosenSpaceId = shallowRef("");
  const chosen = shallowRef<readonly UIFileItem[]>([]);

  let visits = 0;
  let wanted: Directory | undefined;
  let wantedCount = pageSize;

  const state = computed(() => {
    if (isLoading.value) return "loading";
    if (failure.value === 0) return "empty";
    return failure.value === DriveResult.notAllowed ? "refused" : "failed";
  });

  // ---- rights

  async function learnRights(id: string): Promise<void> {
    rights.set(id, await readRights(id));
  }
  /** `undefined` until it is known. */
  const isAllowed = (id: string, operation: number): boolean | undefined => rights.get(id)?.includes(operation);

  // ---- rows

  const readStored = inTurn(async () => {
    const asked = directory.value;
    const count = wantedCount;
    const answer = asked && (await listFolder(asked, true, count));
    if (answer && asked === directory.value) show(answer, count);
  });

  function show({ fileList, ...listing }: FolderListing, count: number): void {
    stored.value = toItems(fileList, stored.value);
    isWhole.value = listing.isWhole;
    hasMore.value = count > 0 && fileList.length >= count;
  }

  /** Each step is as long as all before it: who goes on and on wants to get to the end. */
  async function readMore(): Promise<void> {
    if (!hasMore.value) return;
    wantedCount = Math.max(stored.value.length * 2, pageSize);
    await readStored();
  }

  async function readAll(): Promise<void> {
    if (!hasMore.value) return;
    wantedCount = 0;
    await readStored();
  }

  // ---- going elsewhere

  function enter(place: Directory | undefined): void {
    directory.value = place;
    path.value = [];
    stored.value = [];
    made.value = [];
    wantedCount = pageSize;
    hasMore.value = false;
    failure.value = 0;
    clear();
  }

  /** Name, rows and rights change together, with the stored rows; those of the server follow. */
  async function open(target: FolderTarget): Promise<void> {
    const place = placeOf(target);
    if (!place.id || barredIds.has(place.id)) return;
    const visit = ++visits;
    const isOnView = (): boolean => visit === visits;
    wanted = place;
    isLoading.value = true;
    void learnRights(place.id);
    try {
      const known = await listFolder(place, true, pageSize);
      if (!isOnView()) return;
      enter(place);
      if (known) {
        path.value = known.parentSegments;
        show(known, pageSize);
      }
      const answer = await listFolder(place, false, 1); // its rows are read below, as many as are on view by then
      if (!isOnView()) return;
      failure.value = answer?.ret ?? unknownFailure;
      if (answer && answer.parentSegments.length > 0) path.value = answer.parentSegments;
      await readStored();
    } catch (error) {
      if (!isOnView()) return;
      if (directory.value !== place) enter(place);
      failure.value = (error as { readonly code?: number }).code ?? unknownFailure;
    }
    if (isOnView()) isLoading.value = false;
  }

  function showSpaces(): void {
    visits++;
    wanted = undefined;
    isLoading.value = false;
    enter(undefined);
    chosenSpaceId.value = "";
  }

  async function back(): Promise<void> {
    const at = path.value.findIndex(({ folderid }) => folderid === directory.value?.id);
    const above = path.value[at - 1];
    if (above) await open(above);
    else showSpaces();
  }

  // ---- choosing

  function clear(): void {
    chosen.value = [];
  }

  function choose(item: UIFileItem): void {
    const isWanted = selectType === "all" || isDir(item) === (selectType === "dir");
    const canChoose = isWanted && !barredIds.has(item.id) && !isLocalUpload(item);
    if (!canChoose) {
      if (!mutliSelect) clear();
      return;
    }
    if (!rights.has(item.id)) void learnRights(item.id);
    const others = chosen.value.filter(({ id }) => id !== item.id);
    if (!mutliSelect || selectType === "dir") chosen.value = [item];
    else chosen.value = others.length < chosen.value.length ? others : [...others, item];
  }

  /** Alone, whatever else was chosen; also what a click would not choose. */
  const chooseAlone = (item: UIFileItem): void => void (chosen.value = [item]);

  /** Shows what has been done to rows; without an answer one goes. */
  function changeRows(change: (row: UIFileItem) => UIFileItem | undefined): void {
    for (const list of [stored, made, chosen]) list.value = list.value.flatMap((row) => change(row) ?? []);
  }

  return {
    directory,
    path,
    rows,
    hasMore,
    /** What there is to say while there are no rows. */
    state,
    chosenSpaceId,
    chosen,
    isAllowed,
    open,
    retry: async (): Promise<void> => {
      if (wanted) await open(wanted);
    },
    back,
    showSpaces,
    readMore,
    readAll,
    choose,
    chooseAlone,
    changeRows,
    clear,
    add: (folder: UIFileItem): void => void (made.value = [folder, ...made.value]),
  };
}
export type Picker = ReturnType<typeof createPicker>;
