/*
 * Guards renaming and deleting with checks of rights and, for deletion, with a question suited to
 * the files and the space. Renaming opens the input at once and hands it a promise of the right,
 * while deletion waits for the right and the answer before it calls the delete action. Refusals
 * are shown here, so callers get no result to interpret.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import type { BoxOptions } from "@/renderer/components/overlay/messages";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isLettrioLink, isSyncing } from "@/renderer/items/fileItemRules";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { useLostEdits } from "@/renderer/files/folder/useLostEdits";
import { useRefusal } from "@/renderer/files/operations/useRefusal";
import type { FilesActions, FilesCommands } from "@/renderer/files/filesPage";
import { useFileHub } from "@/renderer/files/folder/useFileHub";
import { useI18n } from "@/renderer/i18n/i18n";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { nameInSentence } from "@/renderer/utils/nameInSentence";

type Files = readonly UIFileItem[];

/** Whoever sees no question by then goes on, and the key that they mean for another file would answer it. */
const patienceMs = 150;

/** Renames and deletes, after the question that some files need. */
export function useAskedOperations(actions: FilesActions, { showRenameInput }: Pick<FilesCommands, "showRenameInput">) {
  const { Logic } = usePlatform();
  const store = useStore();
  const { translate, translatePlural } = useI18n();
  const { mxAuth_hasFileAuthToActionByFileList } = useFileAuth();
  const { isFileHub, mayRenameFileHub } = useFileHub();
  const { reportOperation } = useFileReports();
  const tellFailure = useFailureNote();
  const refuse = useRefusal();
  const confirmDeletion = useLostEdits();

  async function rename([file, ...others]: Files): Promise<void> {
    // Renaming takes exactly one file that isn't syncing; otherwise the request is dropped without
    // a word.
    if (!file || others.length > 0 || isSyncing(file)) return;
    if (file.id === "") return refuse("");
    // The promise is passed on without being awaited, so typing can start while the right is still
    // being checked. A file hub needs its own permission first and does wait.
    if (!isFileHub(file.id) || (await mayRenameFileHub())) showRenameInput(file, mayRename(file));
  }

  async function mayRename(file: UIFileItem): Promise<boolean> {
    const may = await mxAuth_hasFileAuthToActionByFileList(OperationCodes.kOperation_SpaceObjRename, [file]);
    // Not awaited, so that the input learns the answer without waiting for the refusal to finish.
    if (!may) void refuse(file.id);
    return may;
  }

  async function mayRemove(files: Files): Promise<boolean> {
    if (!(await mxAuth_hasFileAuthToActionByFileList(OperationCodes.kOperation_SpaceObjDelete, files, { patienceMs }))) {
      await refuse(files[0]?.id);
      return false;
    }
    // In a space of this type no question is asked here, and having the right is enough to go on.
    const isAsked = store.getters.folder_curSpace.type !== SpaceType.spaceDocOpen;
    return !isAsked || confirmDeletion(deletionQuestion(files), files);
  }

  /** Who presses the key again before the question has come is asked once. */
  let isAsking = false;
  async function remove(files: Files): Promise<void> {
    if (files.length === 0 || isAsking) return;
    isAsking = true;
    // Released even if the check throws, or later deletions would be ignored. The flag covers the
    // check and the question but not the deletion that follows.
    const may = await mayRemove(files).finally(() => (isAsking = false));
    if (!may) return;
    try {
      await actions.deleteMixinOperation(files);
      reportOperation("delete/btn");
    } catch (error) {
      tellFailure(error, "删除失败，请重试");
    }
  }

  function deletionQuestion(files: Files): BoxOptions {
    const [file] = files;
    const isOne = files.length === 1 && file !== undefined;
    const name = nameInSentence(file?.name ?? "");
    const message = isOne
      ? translate("确认删除“{x}”？", { x: name })
      : translatePlural("确认删除 {x} 个项目？", files.length, { x: files.length });
    const question: BoxOptions = { title: "删除文件", message, confirmButtonText: "删除", size: "big", isDangerous: true };
    // Comes before the other cases: losing the default folder outweighs them, also when it is just
    // one of several chosen items.
    if (files.some(({ id }) => id !== "" && id === store.state.folder.docDefaultPath)) {
      const loss = isOne
        ? translate("“{x}”文件夹是Lettrio的默认储存位置，删除后将无法使用该文件夹内的Lettrio。", { x: name })
        : translate("要删除的项目中包含Lettrio的默认储存位置，删除后将无法使用该文件夹内的Lettrio。");
      const desc = `${loss}\n${translate("如需修改默认储存位置，请到“Halyx设置 - 文件管理”")}`;
      const iconClass = "nb_file nb_file_folder-doc24";
      return { ...question, title: "删除文件夹", desc, confirmButtonText: "仍要删除", iconClass };
    }
    const isPersonal = store.getters.folder_curSpace.type === SpaceType.spaceSelf;
    // Outside the personal space the loss hits everyone. Inside it, that holds for a single file
    // of the member's own; with two files the result is false, and the text about the recycle bin
    // is used.
    const isLostForAll = !isPersonal || (isOne && file.creatorVid === Logic.getCorpInfo().vid);
    // Has to precede the next case, since a single link outside the personal space would otherwise
    // get the warning about others losing access.
    if (isOne && isLettrioLink(file)) return { ...question, desc: "仅从本空间列表删除" };
    if (isLostForAll) return { ...question, desc: "删除后，如果文件已分享给其他人，其他人也将无法访问" };
    return { ...question, desc: isOne ? "删除后，仍可通过其他人的分享继续访问" : "删除后，文件会被移动到回收站" };
  }

  return { rename, remove };
}
