import { computed, nextTick, onScopeDispose, shallowRef, watch } from "vue";
import type { FolderListing } from "@/common/contract/fileListFetcher";
import type { PathSegment } from "@/common/contract/fileManager";
import type { FileRow } from "@/common/contract/fileRow";
import type { FolderTarget, UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import type { Directory, EnterOptions, FolderView } from "@/renderer/files/folder/FolderView";
import { inTurn } from "@/renderer/files/folder/inTurn";
import { useDocDefaultFolder } from "@/renderer/files/folder/useDocDefaultFolder";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useAliasNames } from "@/renderer/files/folder/useAliasNames";
import { useHandOnRows } from "@/renderer/files/folder/useHandOnRows";
import { Logger } from "@/renderer/platform/Logger";
import { nextPicture } from "@/renderer/platform/nextPicture";
import { usePlatform, type Platform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type FolderViewHost = {
  /** How many rows are read at a time. */
  readonly pageSize: () => number;
  readonly order: () => { readonly sortType: number; readonly ascOrDesc: boolean };
  /** How many rows from the first one on the member sees, or will see on coming back to a folder. */
  readonly countShownRows: (folderId: string) => number;
  readonly getSelectedFileList: () => readonly UIFileItem[];
  /** For the way back. */
  readonly onEnter?: (folder: Directory, options: EnterOptions) => void;
};

/** Spaces, or folders where those are listed one by one, whose list has come once in this window: if empty, they are empty. */
const fetchedSets = new WeakMap<Platform, Set<string>>();
function getSpaceFetchedSet(platform: Platform): Set<string> {
  const known = fetchedSets.get(platform) ?? new Set();
  fetchedSets.set(platform, known);
  return known;
}

const refreshMs = 1000;
const longestStep = 4;
const unknownFailure = -1;
const nowhere: Directory = { id: "", topId: "" };

function directoryOf({ folderid, id, topId }: FolderTarget): Directory {
  const folderId = folderid || id || topId;
  return { id: folderId, topId: topId || folderId };
}

type Wishes = { readonly again?: boolean; readonly next?: boolean; readonly all?: boolean };

/**
 * The folder that a page shows. Its rows always come from the store; the server's answer only says that the store is up to
 * date. Entering uses one call of the local service and all further reading another, so that neither ends the other.
 */
export function useFolderView(host: FolderViewHost): FolderView {
  const platform = usePlatform();
  const { Api, Logic } = platform;
  const store = useStore();
  const bus = useBus();
  const { getAliasNameMapData } = useAliasNames();
  const putDocDefaultFolderFirst = useDocDefaultFolder();
  const SpaceFetchedSet = getSpaceFetchedSet(platform);
  const logger = new Logger("renderer/components/FileMixinBase");

  const directory = shallowRef(nowhere);
  const children = shallowRef<readonly UIFileItem[]>([]);
  const breadCrumbResult = shallowRef<readonly PathSegment[]>([]);
  const loading = shallowRef(true);
  const showLoading = shallowRef(false);
  const hasMore = shallowRef(false);
  const failure = shallowRef(0);
  const isWhole = shallowRef(false);
  /** A few files that other lists have named would look like all that there is. */
  const shownRows = computed(() => (failure.value === 0 || isWhole.value ? children.value : []));

  /** The folder last asked for: its rows may still be on their way. */
  let wanted = nowhere;
  let visits = 0;
  /** The server's id of the file to choose there. */
  let target = "";
  /** Its first rows are on the screen. */
  let painted: Promise<void> = Promise.resolve();
  let refreshTimer: ReturnType<typeof setInterval> | undefined;
  const stopRefreshing = (): void => clearInterval(refreshTimer);
  onScopeDispose(() => {
    visits++;
    wanted = nowhere;
    stopRefreshing();
  });

  // ---- rows

  function show(items: readonly UIFileItem[]): void {
    const rows = putDocDefaultFolderFirst(items, wanted.topId);
    const isSame = rows.length === children.value.length && rows.every((row, index) => row === children.value[index]);
    if (!isSame) children.value = rows;
  }

  const toItems = (rows: readonly FileRow[]): readonly UIFileItem[] =>
    mergeRows(children.value, rows, { corpId: Logic.getCorpInfo().corpid });

  /** An answer of the store that is on its way meanwhile may be older than the change, and would undo it for good. */
  let changes = 0;
  const changeRows: FolderView["changeRows"] = (change) => {
    changes++;
    show(children.value.flatMap((row) => change(row) ?? []));
  };

  const addRows: FolderView["addRows"] = (rows) => {
    const known = new Set(children.value.map(({ fileItemId }) => fileItemId));
    show([...rows.filter(({ fileItemId }) => !known.has(fileItemId)), ...children.value]);
  };

  // ---- reading the store

  let wishes: Wishes = {};
  /** The order of the rows on view. In another one the chosen files may lie anywhere. */
  let shownOrder = host.order();
  const isFrozen = (): boolean => store.state.folder.fileListStatus !== "normal";
  /** A frame is drawn on and on: what is added below all others moves nothing under the member's hands. */
  const isFramed = (): boolean => store.state.folder.fileListStatus === "select";

  const readStored = inTurn(async () => {
    // While a name is typed or a frame is drawn, nothing moves below the member's hands.
    if (directory.value !== wanted || (isFrozen() && !(isFramed() && wishes.next))) return;
    // Who goes on and on wants to get to the end: each step is as long as all before it, within limits.
    const step = wholePages(Math.min(children.value.length, longestStep * host.pageSize()));
    if (isFramed()) {
      wishes = { ...wishes, next: false };
      await readOn(step);
      return;
    }
    const { again, next, all } = wishes;
    wishes = {};
    if (all && (again || hasMore.value || loading.value)) await readFromTop(0);
    else if (again) await readFromTop(countNeeded() + (next ? step : 0));
    else if (next && !(await readOn(step))) await readFromTop(countNeeded() + step);
  });

  async function readFromTop(count: number): Promise<void> {
    let answer = await readAtRest(0, count);
    let mayHaveMore = answer !== undefined && count > 0 && answer.fileList.length >= count;
    if (answer && mayHaveMore && lacksChosenFile(answer.fileList)) {
      // It has moved further down, or is gone: only the whole folder tells.
      if (!isFrozen() && (!isInOrder(shownOrder) || countOnScreen() <= count)) showBeginning(toItems(answer.fileList));
      answer = await readAtRest(0, 0);
      mayHaveMore = false;
    }
    if (!answer || isHeldBack()) return;
    if (mayHaveMore && countNeeded() > count) {
      // The member has scrolled on meanwhile: the list must not end above the screen.
      readInBackground({ again: true });
      return;
    }
    show(toItems(answer.fileList));
    shownOrder = host.order();
    hasMore.value = mayHaveMore;
    getAliasNameMapData(answer.fileList);
  }

  /** What is chosen lies below it until its place is known: else it would no longer be chosen. */
  function showBeginning(items: readonly UIFileItem[]): void {
    const known = new Set(items.map(({ fileItemId }) => fileItemId));
    show([...items, ...host.getSelectedFileList().filter(({ fileItemId }) => !known.has(fileItemId))]);
    shownOrder = host.order();
    hasMore.value = true;
  }

  /** False when what follows no longer fits the last row: the stored folder is another one by now. */
  async function readOn(count: number): Promise<boolean> {
    const known = children.value;
    const answer = await read(Math.max(known.length - 1, 0), count + 1);
    if (!answer || (!isFramed() && isHeldBack())) return true;
    const [overlap, ...rows] = answer.fileList;
    if (!overlap || overlap.local_id !== children.value.at(-1)?.fileItemId || known.length !== children.value.length)
      return false;
    addBelow(toItems(rows));
    hasMore.value = rows.length >= count;
    getAliasNameMapData(rows);
    return true;
  }

  function addBelow(items: readonly UIFileItem[]): void {
    const known = new Set(children.value);
    show([...known, ...items.filter((item) => !known.has(item))]);
  }

  /** Then the rows are read again later. */
  function isHeldBack(): boolean {
    if (isFrozen()) wishes = { ...wishes, again: true };
    return isFrozen();
  }

  function wish(more: Wishes): Promise<void> {
    wishes = { ...wishes, ...more };
    return readStored();
  }
  const readInBackground = (more: Wishes): void =>
    void wish(more).catch((error: unknown) => logger.error("the stored folder could not be read", error));
  watch(isFrozen, (isStill) => !isStill && readInBackground({}));

  let soonTimer: ReturnType<typeof setTimeout> | undefined;
  function readSoon(): void {
    clearTimeout(soonTimer);
    soonTimer = setTimeout(readInBackground, refreshMs, { again: true });
  }
  onScopeDispose(() => clearTimeout(soonTimer));

  /** Nothing when the member has gone on meanwhile, or has chosen another order. */
  async function read(offset: number, pageSize: number): Promise<FolderListing | undefined> {
    const asked = wanted;
    const order = host.order();
    const request = { spaceId: asked.topId, fatherId: asked.id, offset, pageSize, ...order };
    const changesBefore = changes;
    const answer = await Api.listFileInDirByOrderTypeInLocalDB(request);
    if (changes !== changesBefore) readSoon();
    if (asked !== wanted || !isInOrder(order)) return undefined;
    isWhole.value = answer?.isWhole ?? false;
    return answer;
  }

  const hand = useHandOnRows();
  /** Rows that may move others. By the time the member lets go of the list, what was read before may be old. */
  async function readAtRest(offset: number, pageSize: number): Promise<FolderListing | undefined> {
    const answer = await read(offset, pageSize);
    if (!hand.isOn()) return answer;
    await hand.whenAway();
    return readAtRest(offset, pageSize);
  }

  function isInOrder({ sortType, ascOrDesc }: ReturnType<FolderViewHost["order"]>): boolean {
    const now = host.order();
    return sortType === now.sortType && ascOrDesc === now.ascOrDesc;
  }

  /** Down to the last row that is on the screen or chosen, in whole pages, and one page for what has moved meanwhile. */
  function countNeeded(): number {
    if (!isInOrder(shownOrder)) return 2 * host.pageSize(); // the list goes back to its top
    const chosen = new Set(host.getSelectedFileList().map(({ fileItemId }) => fileItemId));
    const lastChosen = children.value.findLastIndex(({ fileItemId }) => chosen.has(fileItemId));
    return Math.max(countOnScreen(), wholePages(lastChosen + 1)) + host.pageSize();
  }
  const countOnScreen = (): number => wholePages(host.countShownRows(directory.value.id));
  const wholePages = (rows: number): number => Math.max(Math.ceil(rows / host.pageSize()), 1) * host.pageSize();

  function lacksChosenFile(rows: readonly FileRow[]): boolean {
    const keys = new Set(rows.map(({ local_id }) => local_id));
    return host.getSelectedFileList().some(({ fileItemId }) => !keys.has(fileItemId));
  }

  // ---- entering

  const firstRowsOf = ({ id: fatherId, topId: spaceId }: Directory) => ({
    spaceId,
    fatherId,
    offset: 0,
    pageSize: wholePages(host.countShownRows(fatherId)),
    ...host.order(),
  });

  async function viewDirectory(folder: FolderTarget, options: EnterOptions = {}): Promise<void> {
    const entered = directoryOf(folder);
    const { id } = entered;
    if (!id) return;
    rememberSelection();
    const isNew = id !== wanted.id;
    if (isNew) {
      wanted = entered;
      wishes = {};
      host.onEnter?.(wanted, options);
    }
    // The left bar names the new space already; within one space the old rows stay until the new ones are there.
    if (wanted.topId !== directory.value.topId) showFolder([], []);
    target = folder.selectedFileId || (isNew && store.state.file.selectdFileIdToFoldermap[id]) || "";
    chosenBefore = undefined;
    stopRefreshing();
    loading.value = true;
    const visit = ++visits;
    try {
      const hasAnswer = await listFolder(() => visit === visits, isNew);
      if (visit === visits && !hasAnswer) failure.value = unknownFailure;
    } catch (error) {
      logger.error("viewDirectory Error => file, options", wanted, options, error);
      if (visit === visits) failure.value = (error as { readonly code?: number }).code ?? unknownFailure;
    }
    if (visit !== visits) return;
    stopRefreshing();
    if (directory.value !== wanted) showFolder([], []);
    loading.value = false;
    showLoading.value = false;
  }

  /** Answers whether there was an answer: a call that was cancelled says nothing about the folder. */
  async function listFolder(isOnView: () => boolean, isNew: boolean): Promise<boolean> {
    const order = host.order();
    const rows = firstRowsOf(wanted);
    const { spaceId, fatherId } = rows;
    const pageSize = Math.max(rows.pageSize, await countDownTo(target));
    if (!isOnView()) return false;
    let hasAnswer = false;
    await Api.listFileInDirByOrderType({ ...rows, pageSize }, async (answer, isLocal) => {
      if (!answer || !isOnView()) return;
      hasAnswer = true;
      isWhole.value = answer.isWhole;
      const key = answer.pageRequest ? fatherId : spaceId;
      if (isLocal) {
        showLoading.value = answer.fileList.length === 0 && !SpaceFetchedSet.has(key);
        loading.value = showLoading.value;
        if (isNew || !isFrozen()) {
          showFolder(toItems(answer.fileList), answer.parentSegments);
          shownOrder = order;
          hasMore.value = answer.fileList.length >= pageSize;
        }
        if (!isInOrder(order)) readInBackground({ again: true });
        // The service stores a long list part by part: until there is a full page, the member sees it come.
        refreshTimer = setInterval(() => !hasMore.value && readInBackground({ again: true }), refreshMs);
      } else {
        stopRefreshing();
        failure.value = answer.ret;
        if (answer.ret === 0) SpaceFetchedSet.add(key);
        breadCrumbResult.value = answer.parentSegments;
        await wish({ again: true });
        // A file that has just come to be known may lie further down.
        if (isTargetMissing() && (await countDownTo(target)) > children.value.length) await wish({ all: true });
      }
      await chooseTarget();
      if (!isLocal || answer.fileList.length === 0) return;
      await nextPicture(); // only then are the server and the directory asked
      getAliasNameMapData(answer.fileList);
    });
    return hasAnswer;
  }

  const isTargetMissing = (): boolean => target !== "" && !children.value.some(({ id }) => id === target);

  /** What was chosen when the target was not there yet. */
  let chosenBefore: string | undefined;
  /** Once: later the member may have chosen something else, or looks at another place. */
  async function chooseTarget(): Promise<void> {
    await nextTick(); // the list has its rows
    if (target === "") return;
    const chosen = host.getSelectedFileList().map(({ fileItemId }) => fileItemId).join(); // prettier-ignore
    if (isTargetMissing()) return void (chosenBefore ??= chosen);
    if (chosen === (chosenBefore ?? chosen)) bus.emit("file_selectAndScolltoFilePos", target);
    target = "";
  }

  /** Rows, name and way change together, so that no folder's files ever stand under another's name. */
  function showFolder(items: readonly UIFileItem[], path: readonly PathSegment[]): void {
    if (directory.value !== wanted) {
      failure.value = 0;
      painted = nextPicture();
    }
    directory.value = wanted;
    breadCrumbResult.value = path;
    show(items);
  }

  function rememberSelection(): void {
    const { id } = directory.value;
    const { selectdFileIdToFoldermap: known } = store.state.file;
    const [chosen, ...others] = host.getSelectedFileList();
    const fileId = chosen && others.length === 0 ? chosen.id : "";
    if (id && (known[id] ?? "") !== fileId) store.commit("file_updateSelectdFileIdToFoldermap", { ...known, [id]: fileId });
  }

  /** So many whole pages that the file is among them; 0 when the store does not know it. */
  async function countDownTo(fileId: string): Promise<number> {
    if (!fileId) return 0;
    const ids = await Api.listFileRemoteIdByParentIdAndCondition({ fatherId: wanted.id, ...host.order() });
    return wholePages(ids.indexOf(fileId) + 1);
  }

  const fetchFolder = inTurn(async () => {
    const { id, topId } = wanted;
    if (!id) return;
    await Api.listFilesInDir("", topId, id, false, true, 0, host.pageSize(), false);
    await wish({ again: true });
  });

  return {
    directory,
    children: shownRows,
    breadCrumbResult,
    loading,
    showLoading,
    hasMore,
    failure,
    viewDirectory,
    viewAgain: () => viewDirectory(wanted),
    expectDirectory: (folder) => void Api.expectFolder(firstRowsOf(directoryOf(folder))),
    readAgain: () => wish({ again: true }),
    askServerAgain: fetchFolder,
    readNextPage: async () => {
      await painted; // nobody has scrolled yet
      await wish({ next: true });
    },
    readAll: async () => {
      if (hasMore.value || loading.value) await wish({ all: true });
    },
    changeRows,
    addRows,
  };
}
