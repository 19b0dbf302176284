/*
 * Maps operation keys such as "rename" and "delete" to functions that act on a list of files, and
 * runs them for the page. A click passes through fileOperationClick to fileOperationItemClick,
 * which looks the key up in the operations map and hands over the given files or else the current
 * selection. Renaming and deleting check the member's rights first and may ask for confirmation;
 * the other keys go straight to the page or to the rights dialog. Rejections end in one catch,
 * which logs them and tells the member.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import { useBus } from "@/renderer/bus/bus";
import type { BoxOptions } from "@/renderer/components/overlay/messages";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/DriveConstants";
import { isDir, isLettrioLink, isSyncing } from "@/renderer/files/fileItemRules";
import { useFailureNote } from "@/renderer/files/operations/useFailureNote";
import { useFileReports } from "@/renderer/files/operations/useFileReports";
import type { PageContext } from "@/renderer/files/pageContext";
import { useI18n } from "@/renderer/i18n/i18n";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { useFileAuthDialog } from "@/renderer/permissions/useFileAuthDialog";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/useStore";

type Files = readonly UIFileItem[];
type Operation = (files: Files) => unknown;

/** Does with files what a key stands for: menus, buttons, the mouse and the keyboard all name it. */
export function useFileOperation(page: PageContext) {
  const { Logic } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const messages = useMessages();
  const { translate } = useI18n();
  const { mxAuth_hasFileAuthToActionByFile, mxAuth_hasFileAuthToActionByFileList } = useFileAuth();
  const { reportOperation } = useFileReports();
  const tellFailure = useFailureNote();
  const { showFileAuthDialog, closeFileAuthDialog } = useFileAuthDialog();
  const logger = new Logger("renderer/components/file/FileOperation");

  const manageRights: Operation = ([file]) => file && showFileAuthDialog(file);
  bus.on("fileOperation_showFileAuthDialog", manageRights);

  // Narrows a list to its last file: given [a, b] it operates on b alone, and given an empty list
  // it does nothing.
  const onLast =
    (operate: (file: UIFileItem) => unknown): Operation =>
    (files) => {
      const last = files.at(-1);
      return last && operate(last);
    };

  const rename = async (files: Files): Promise<void> => {
    const [file, ...others] = files;
    // Renaming takes exactly one file, so an empty list, several files or one that is still
    // syncing end here without a message.
    if (!file || others.length > 0 || isSyncing(file)) return;
    if (!(await mxAuth_hasFileAuthToActionByFile(OperationCodes.kOperation_SpaceObjRename, file))) return;
    if (file.id === store.state.folder.filehubPath) {
      const message = "重命名后，此文件夹将失去中转文件的功能，即发送超大文件时将在此目录生成新的文件夹来存储";
      const buttons = { cancelButtonText: "取消", confirmButtonText: "仍要重命名" };
      if ((await messages.confirm({ title: "重命名提示", message, ...buttons })) !== "confirm") return;
    }
    page.showRenameInput(file);
  };

  const remove = async (files: Files): Promise<void> => {
    if (files.length === 0) return;
    if (!(await mxAuth_hasFileAuthToActionByFileList(OperationCodes.kOperation_SpaceObjDelete, files))) return;
    // In a spaceDocOpen space the files are deleted without a question; elsewhere any answer but
    // "confirm" stops the deletion.
    const isAsked = store.getters.folder_curSpace.type !== SpaceType.spaceDocOpen;
    if (isAsked && (await messages.confirm(deletionQuestion(files))) !== "confirm") return;
    await page.deleteMixinOperation(files);
    // Reached only when the deletion has resolved; a rejection skips the report and goes to the
    // catch in fileOperationClick.
    reportOperation("delete/btn");
  };

  // The first case that fits decides the text, so the order of the tests matters: a single link in
  // a shared space must be caught before the warning that others lose access.
  function deletionQuestion(files: Files): BoxOptions {
    const [file] = files;
    // The test for undefined also lets the compiler accept file.name and file.creatorVid wherever
    // isOne holds.
    const isOne = files.length === 1 && file !== undefined;
    const question: BoxOptions = { title: "删除文件", confirmButtonText: "删除", size: "big" };
    if (files.some(({ id }) => id !== "" && id === store.state.folder.docDefaultPath)) {
      const message = isOne
        ? translate("“{x}”文件夹是Lettrio的默认储存位置，删除后将无法使用该文件夹内的Lettrio。", { x: file.name })
        : "要删除的项目中包含Lettrio的默认储存位置，删除后将无法使用该文件夹内的Lettrio。";
      const desc = "如需修改默认储存位置，请到“Halyx设置 - 文件管理”";
      return { ...question, title: "删除文件夹", message, desc, confirmButtonText: "仍要删除" };
    }
    const isPersonal = store.getters.folder_curSpace.type === SpaceType.spaceSelf;
    // In the personal space, one file of the member's own counts as lost for all, one made by
    // somebody else does not, and neither do two files together, whoever made them.
    const isLostForAll = !isPersonal || (isOne && file.creatorVid === Logic.getCorpInfo().vid);
    if (isOne && isLettrioLink(file)) return { ...question, message: "仅从本空间列表删除" };
    if (isLostForAll) return { ...question, message: "删除后，如果文件已分享给其他人，其他人也将无法访问" };
    return { ...question, message: isOne ? "删除后，仍可通过其他人的分享继续访问" : "删除后，文件会被移动到回收站" };
  }

  const operations: ReadonlyMap<string, Operation> = new Map(
    Object.entries({
      open: (files) => page.open(files),
      downloadAndOpen: onLast((file) => page.open([file])),
      downloadAndQuickLook: onLast((file) => page.quickLook(file)),
      preview: onLast((file) => page.preview(file)),
      new: () => page.showCreateFolderInput(),
      rename,
      delete: remove,
      fileAuthManager: manageRights,
    }),
  );

  async function fileOperationItemClick(key: string, given?: Files): Promise<void> {
    // Goes out before the operation starts, and only for files that the caller passed, not for
    // those taken from the selection.
    if ((key === "open" || key === "preview") && given) for (const file of given) if (!isDir(file)) bus.emit("openAnimal", file);
    // An unknown key does nothing. An empty given list is used as it is; only an absent one falls
    // back to the selection.
    await operations.get(key)?.(given ?? page.getSelectedFileList());
  }

  return {
    closeFileAuthDialog,
    fileOperationClick: (key, files) =>
      void fileOperationItemClick(key, files).catch((error: unknown) => {
        logger.error(`${key} err:`, error);
        tellFailure(error);
      }),
  } satisfies Partial<PageContext>;
}
