/*
 * Keeps the member's pinned documents and folders in step between the screen, the member's storage
 * and the server. All of it turns on one list of pins: it starts from storage, is replaced by the
 * server's answer, and is resolved into the files that are shown and committed to the store. Each
 * change runs through one function that reads first if no read has succeeded yet, shows the new
 * list at once, then saves it. When that fails, the server's list is fetched again. Shell events
 * and changes of pinned files also lead to a new read.
 */
import { computed, onScopeDispose, shallowRef, watchEffect, type ComputedRef } from "vue";
import type { FileRow } from "@/common/contract/fileRow";
import type { TopFile } from "@/common/contract/topFileManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { FILE_CHANGE, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { useFileObserver } from "@/renderer/files/folder/FileObserver";
import { inTurn } from "@/renderer/files/folder/inTurn";
import { isDirId, isDocId } from "@/renderer/items/entryTypes";
import { formatFile } from "@/renderer/items/formatFile";
import { spaceAsFolder } from "@/renderer/items/spaceAsFolder";
import { arrangePins, pinKeyOf, withoutPin, type Pin } from "@/renderer/pages/lettrio/home/arrangePins";
import { memberStorage } from "@/renderer/pages/lettrio/memberStorage";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

type Files = readonly UIFileItem[];

type PinChange = {
  /** Something has come to the list: the member is told. Else only the order is another one. */
  readonly isAddNew?: boolean;
  /** They have been told already. */
  readonly hasTiped?: boolean;
  /** What the member has moved. */
  readonly dragFile?: UIFileItem;
};

/** The documents and folders that the member wants at hand, in their own order. */
export type PinnedFiles = {
  readonly files: ComputedRef<Files>;
  readonly isPinned: (file: UIFileItem) => boolean;
  readonly setFileToTop: (file: UIFileItem) => Promise<void>;
  readonly deleteTopFile: (file: UIFileItem) => Promise<void>;
  /** Puts them into this order, and adds those that are new. None goes. */
  readonly updateFileTopList: (files: Files, change?: PinChange) => Promise<void>;
  /** They may have other names by now, or be gone. */
  readonly readAgain: () => void;
};

const mostPins = 10;
const tipTop = "100px";
const isPinnable = ({ id }: UIFileItem): boolean => isDocId(id) || isDirId(id);

export function usePinnedFiles(): PinnedFiles {
  const { Api, EventsCenter, invoke, Logic } = usePlatform();
  const { invokeForbidCancelWhenRouteChange: ask } = invoke;
  const store = useStore();
  const messages = useMessages();
  const tellFailure = useFailureNote();
  const observer = useFileObserver();
  const logger = new Logger("renderer/pages/lettrio/mixins/topfileMixin");
  const storage = memberStorage<readonly Pin[]>("fileTopList", Logic);

  // Stored pins fill the list before the server has answered. The ref is shallow, so a change
  // shows only when the whole array is replaced.
  const pins = shallowRef<readonly Pin[]>(storage.read() ?? []);
  /** Until then the list may hold more than this machine knows, and a change would take it away. */
  let isRead = false;

  /** Those of spaces come without a name. */
  const fileOf = ({ id, file }: Pin): UIFileItem | undefined => {
    // Looked up at each computation, so a pinned space gets its name as soon as the store's list
    // of spaces has it.
    const space = store.state.folder.spaceList.find((one) => one.id === id);
    return space ? spaceAsFolder(space) : file;
  };
  // A pin with neither a space nor a file is left out here but stays among the pins: three pins
  // with one unresolved give two files, yet all three are saved and count towards the limit.
  const files = computed<Files>(() => pins.value.flatMap((pin) => fileOf(pin) ?? []));
  watchEffect(() => store.commit("drag_updateFileList", files.value));

  // Only server rows carry file_id. They are formatted into a file, while a TopFile is taken as
  // the pin itself.
  const toPin = (entry: FileRow | TopFile): Pin =>
    "file_id" in entry
      ? { id: entry.file_id, topId: entry.space_id, file: formatFile(entry, { corpId: Logic.getCorpInfo().corpid }) }
      : entry;
  function show(now: readonly Pin[]): void {
    pins.value = now;
    storage.write(now);
  }

  // The latest save. A read waits for it, so as not to fetch the list from before the change;
  // whether it succeeded does not matter to the read.
  let saving = Promise.resolve();
  const read = inTurn(async () => {
    await saving.catch(() => {}); // told by who has saved
    // Held to be compared by identity after the answer: a change made meanwhile has put another
    // array in its place, and the answer is then dropped for a new read.
    const { value: known } = pins;
    const entries = await ask("TopFileManager.getTopFileList");
    // An empty list is a valid answer and passes. A missing one throws before isRead is set, so no
    // change can be saved on the strength of it.
    if (!entries) throw new Error("the pins could not be read");
    isRead = true;
    if (pins.value !== known) return readInBackground(); // the answer is older than what the member has done since
    show(entries.map(toPin));
  });
  const readInBackground = (): void => void read().catch((error: unknown) => logger.warn("the pins may be old", error));

  // Takes the pins at the time it runs, not those of the call, and sends only what identifies
  // them, without the file.
  const save = inTurn(async () => {
    await ask(
      "TopFileManager.setTopFileList",
      pins.value.map(({ id, topId, isPersonalSpace }) => ({ id, topId, isPersonalSpace })),
    );
  });

  const report = (itemname: string, file?: UIFileItem): void =>
    void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid, DocID: file && pinKeyOf(file) }, { biz: "lettrio" });
  const refuse = (desc: string): void => void messages.alert({ message: "操作失败", desc, confirmButtonText: "确定" });
  const tip = (message: string): void => void messages.tips({ type: "success", message, top: tipTop });

  async function change(
    arrange: (all: readonly Pin[]) => readonly Pin[],
    { isAddNew, hasTiped, dragFile }: PinChange = {},
  ): Promise<void> {
    try {
      // If this read fails, the catch below takes over and nothing is saved over a list that was
      // not known.
      if (!isRead) await read();
      const arranged = arrange(pins.value);
      // Only growth beyond the limit is refused: ten pins can't become eleven, but twelve that
      // came from the server may be reordered or cut to eleven.
      if (arranged.length > mostPins && arranged.length > pins.value.length)
        return refuse("快速访问已经到达上限，请移除部分快速访问后再添加");
      // Shown before it is saved, so the member need not wait for the server. The read in the
      // catch takes it back if the save fails.
      show(arranged);
      saving = save();
      await saving;
    } catch (error) {
      logger.error("updateFileTopList err:", error);
      tellFailure(error);
      return readInBackground(); // what the server has counts
    }
    if (isAddNew && !hasTiped) tip("已添加");
    if (!isAddNew) report("doc_pin_changeorder", dragFile);
    if (!dragFile) return;
    const { topId: spaceId, id: fileId, parentId: dirId } = dragFile;
    // The listener further down hears this too and reads the list again if the moved file is
    // pinned.
    observer.emit(FILE_CHANGE, { type: FILE_CHANGE_TYPE.MOVE, file: { spaceId, fileId, dirId } });
  }

  const updateFileTopList: PinnedFiles["updateFileTopList"] = (shown, told) => change((all) => arrangePins(all, shown), told);
  // Searches the files that are shown, so a pin that can't be resolved yet counts as not pinned.
  const isPinned = (file: UIFileItem): boolean => files.value.some((one) => pinKeyOf(one) === pinKeyOf(file));

  useShellEvent(EventsCenter.refreshHomeTopFile, readInBackground);
  useShellEvent(EventsCenter.nodeSvrRestart, readInBackground);
  useShellEvent(EventsCenter.noticesConnected, readInBackground);
  onScopeDispose(
    observer.on(FILE_CHANGE, ({ file }) => {
      if (pins.value.some(({ id }) => id === file.fileId)) readInBackground();
    }),
  );
  readInBackground();

  return {
    files,
    isPinned,
    // Both early returns come before any request. The new file goes to the end of the list, and
    // without a dragFile no file change is emitted.
    async setFileToTop(file) {
      if (!isPinnable(file)) return refuse("置顶文件类型不符");
      if (isPinned(file)) return tip("文档/文件夹已添加");
      report("doc_pin_changeorder", file);
      await updateFileTopList([...files.value, file], { isAddNew: true });
    },
    deleteTopFile: (file) => change((all) => withoutPin(all, file)),
    updateFileTopList,
    readAgain: readInBackground,
  };
}
