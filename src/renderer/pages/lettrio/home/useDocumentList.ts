/*
 * Joins a folder view to whichever document space the filters select, and keeps it fresh: notices,
 * window focus, regained network and a restarted service each lead to another read. The order is
 * applied by the folder view when it reads, the kind only here, over the rows already read.
 * `enter` opens the space and does nothing until its id is known; `state` and `retry` cover the
 * time when there are no rows to show.
 */
import { computed, onScopeDispose, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { NoticeType } from "@/common/wire/notices";
import { SpaceType } from "@/common/wire/spaces";
import { useFolderChanges } from "@/renderer/files/folder/useFolderChanges";
import { useFolderView } from "@/renderer/files/folder/useFolderView";
import { pageSizeOf } from "@/renderer/files/list/fileListLayout";
import type { FileListHandle } from "@/renderer/files/list/FileListProps";
import { orderNumbers } from "@/renderer/items/sortKeys";
import { fileOrders, firstFilters, isOfKind, type DocumentFilters } from "@/renderer/pages/lettrio/home/documentFilters";
import { useLettrioWindow } from "@/renderer/pages/lettrio/lettrioWindow";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type Host = {
  readonly list: () => FileListHandle | null;
  readonly getSelectedFileList: () => readonly UIFileItem[];
  readonly followFile: (fileId: string) => void;
};

/** One of the member's two lists of documents, in step with what happens to them. */
export function useDocumentList({ list, getSelectedFileList, followFile }: Host) {
  const { Api, EventsCenter, invoke } = usePlatform();
  const store = useStore();
  const { spaces, pinned, ownImportOnceDocIds } = useLettrioWindow();
  const logger = new Logger("renderer/pages/lettrio/Home");

  const filters = shallowRef<DocumentFilters>(firstFilters);
  // Any `tabIndex` other than the created space selects the opened one.
  const curLettrioSpace = computed(() =>
    filters.value.tabIndex === SpaceType.spaceDocCreate ? spaces.lettrioCreateSpace.value : spaces.lettrioOepnSpace.value,
  );

  const folder = useFolderView({
    pageSize: () => pageSizeOf("list", innerWidth, innerHeight),
    order: () => orderNumbers(fileOrders[filters.value.order]),
    countShownRows() {
      // Of those that are read, others may lie between the ones on the screen.
      const last = shown.value[(list()?.countToScreenEnd() ?? 0) - 1];
      // Turns a position among the shown rows into one among all that are read. With doc, sheet,
      // doc, sheet read and only docs shown, two rows on the screen end at the third one read, so
      // the result is 3. Without such a row, everything read counts.
      return last ? folder.children.value.indexOf(last) + 1 : folder.children.value.length;
    },
    getSelectedFileList,
  });
  /** The server's list knows no kinds. */
  const shown = computed(() =>
    filters.value.kind === "all" ? folder.children.value : folder.children.value.filter(isOfKind(filters.value.kind)),
  );

  const enter = async (): Promise<void> => {
    const { id } = curLettrioSpace.value ?? {};
    if (id) await folder.viewDirectory({ topId: id, id });
  };
  // The folder view takes the order through its callback only when it reads, so a change has to
  // trigger a read.
  watch(
    () => filters.value.order,
    () => void folder.readAgain().catch((error: unknown) => logger.error("the other order could not be read", error)),
  );

  useFolderChanges(folder, followFile);
  function askServer(): void {
    pinned.readAgain();
    folder.askServerAgain().catch((error: unknown) => logger.warn("the list of documents may be old", error));
  }
  useShellEvent(EventsCenter.lettrioNotice, askServer);
  watch(ownImportOnceDocIds, (wanted) => wanted.length > 0 && askServer());
  // A read that is under way isn't doubled when the window is shown.
  useShellEvent(EventsCenter.lettrioWindowShow, () => folder.loading.value || askServer());
  useShellEvent(EventsCenter.docPathInDriveChange, (_event, { type }) => {
    // Only the notice for created documents concerns that list; all other types are taken as news
    // of the opened one. News of the list that isn't selected is ignored.
    const changed = type === NoticeType.createdDocumentsChanged ? SpaceType.spaceDocCreate : SpaceType.spaceDocOpen;
    if (changed === filters.value.tabIndex) askServer();
  });
  // The member comes back from a document: it is the last one that they have opened.
  window.addEventListener("focus", askServer);
  // A plain listener on `window` isn't tied to the component and has to be taken off by hand.
  onScopeDispose(() => window.removeEventListener("focus", askServer));
  useShellEvent(EventsCenter.nodeSvrRestart, () => void enter());
  watch(
    () => store.state.status.onLine,
    (isOnline) => {
      // Acts only on the way back online; going offline leaves the rows as they are.
      if (!isOnline) return;
      pinned.readAgain();
      void enter();
    },
  );

  // The other list is to be there when the member changes to it.
  watch(
    () => spaces.lettrioCreateSpace.value?.id,
    (id) => id && void Api.updateFilesInDir({ spaceId: id, fatherId: id, isActiveFetchList: false }),
    { immediate: true },
  );

  /** For reading them without a network. */
  const warmed = new Set<string>();
  watch(folder.children, (files) => {
    const documents = files.filter(({ doc_id }) => doc_id && !warmed.has(doc_id));
    if (documents.length === 0) return;
    // Marked before the request goes out, so that a repeated change of `children` doesn't ask for
    // the same documents again. A failed request isn't repeated either.
    for (const { doc_id } of documents) warmed.add(doc_id);
    const wanted = documents.map(({ doc_id: docId, share_code: shareCode }) => ({ docId, shareCode }));
    invoke.invokeWithoutRemoteAwait("DocManager.preloadFetchDocsContent", wanted).catch(() => {}); // logged by the client
  });

  const state = computed(() => {
    const isMissing = spaces.hasFailed.value && !curLettrioSpace.value;
    // A failed read counts only while no rows are there; old rows are worth more than an error.
    if (isMissing || (folder.failure.value !== 0 && folder.children.value.length === 0))
      return store.state.status.onLine ? "failed" : "offline";
    // With `hasMore` the answer is still "loading", since documents of the chosen kind may be on a
    // later page. Rows aren't looked at here: a full list that is completely read also gives
    // "empty", so the value suits only a view without rows.
    return folder.loading.value || folder.hasMore.value || !curLettrioSpace.value ? "loading" : "empty";
  });
  async function retry(): Promise<void> {
    // Without a space there is no folder to read again, so the spaces are fetched first.
    if (curLettrioSpace.value) await folder.viewAgain();
    else await spaces.fetchSpaceList();
  }

  return { folder, filters, curLettrioSpace, shown, state, enter, retry };
}
