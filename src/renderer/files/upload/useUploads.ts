/*
 * Takes chosen paths through a row of sieves and then sends up what is left. Limits come first,
 * then the folder's own copies are left out, then the rest is paired with what has the same names
 * there; an empty list ends the upload early. Without pairs it goes up at once, otherwise the
 * member decides between replacing, keeping both and stopping. Errors on the way are caught in
 * `handleFileUpload`, logged and told.
 */
import { defineAsyncComponent } from "vue";
import type { Moment } from "@/common/contract/fileOperationManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FileType } from "@/renderer/items/DriveConstants";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import { isDir } from "@/renderer/items/fileItemRules";
import { getFileBaseName } from "@/renderer/items/fileNames";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import type { CommonParams, FilesActions, FilesPage } from "@/renderer/files/filesPage";
import { pairNamesakes, useTakenNames, type Newcomer } from "@/renderer/files/upload/useTakenNames";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const ShowFileListDialog = defineAsyncComponent(() => import("@/renderer/files/dialogs/ShowFileListDialog.vue"));

type Paths = readonly string[];
type Upload = Newcomer & { readonly path: string };
/** What is sent up, and what it replaces. */
type Replacing = ReadonlyMap<Upload, UIFileItem>;

const tooLargeText = "暂不支持上传大小超过 10GB 的文件";

/**
 * A separator must follow the folder: "/drive/1/1" lies in "/drive/1", but "/drive/10" does not,
 * as "0" is left over. The folder itself does not count as lying within.
 */
const liesIn = (path: string, folder: string): boolean =>
  folder !== "" && path.startsWith(folder) && /^[\\/]/.test(path.slice(folder.length));

/** The one road from this machine into the drive: buttons, menus, drops and pastes take it. */
export function useUploads({ folder }: Pick<FilesPage, "folder">) {
  const { Api, Logic, Transmitter, invoke } = usePlatform();
  const store = useStore();
  const messages = useMessages();
  const { openDialog } = useDialogs();
  const tellFailure = useFailureNote();
  const { findNamesakes, ask } = useTakenNames();
  const logger = new Logger("useUploads");

  // The empty list makes `upload` stop once the alert is done.
  const refuse = async (message: string): Promise<Paths> => {
    await messages.alert({ title: "操作提示", message, confirmButtonText: "确认" });
    return [];
  };

  /** A file that is too large keeps none of the others back, be it chosen itself or in a chosen folder. */
  async function withinLimits(paths: Paths): Promise<Paths> {
    if (await Transmitter.checkUploadFilesIsOverlimit(paths)) return refuse("暂不支持单次上传超过 2000 个文件");
    const tooLarge = new Set(await invoke("FileManager.getTooLargePaths", paths));
    // True only if the single path is itself too large. For a chosen folder with such a file
    // inside, the list below names the file instead.
    if (paths.length === 1 && tooLarge.has(paths[0]!)) return refuse(tooLargeText);
    if (tooLarge.size > 0) {
      const fileList = Array.from(tooLarge, (path) => ({ id: "", type: FileType.kEntryFile, name: getFileBaseName(path) }));
      const texts = { title: "操作提示", message: tooLargeText, cancelButtonText: "", confirmButtonText: "确定" };
      // Not awaited: the others go up while the list is still open.
      openDialog(ShowFileListDialog, { ...texts, fileList });
    }
    return paths.filter((path) => !tooLarge.has(path));
  }

  /** What is the folder's own copy on this machine has nowhere to go. */
  async function withoutOwnCopies(paths: Paths, namesakes: readonly UIFileItem[]): Promise<Paths> {
    // Namesakes without an id are dropped, and with none left the service is not asked.
    const ids = namesakes.flatMap(({ id }) => id || []);
    const own = new Set(ids.length > 0 ? await Api.getLocalPaths(ids) : []);
    for (const path of paths) if (own.has(path)) logger.warn("upload same space, skip", path);
    return paths.filter((path) => !own.has(path));
  }

  /** A folder is not replaced by what lies in its copy here: with the one the other would be gone. */
  async function findReplaced(paths: Paths, namesakes: readonly UIFileItem[]): Promise<Replacing> {
    // With no name taken there can be no pair, which saves asking which paths are folders.
    if (namesakes.length === 0) return new Map();
    const folders = new Set(await invoke("FileManager.getFolderPaths", paths));
    const uploads = paths.map((path): Upload => {
      return { path, name: getFileBaseName(path), kind: folders.has(path) ? "folder" : "file" };
    });
    // A copy of its own, since pairs are taken out below. A Map allows that while it is being
    // walked.
    const pairs = new Map(pairNamesakes(uploads, namesakes));
    for (const [upload, file] of pairs)
      if (isDir(file) && file.id !== "") {
        const copy = await Logic.getLocalPath(file.id);
        // Looks at all paths, not just the paired one. If "/home/1" is paired with folder "1" and
        // a path within that folder's local copy goes up too, "/home/1" also goes up beside it.
        if (copy && paths.some((path) => liesIn(path, copy))) pairs.delete(upload);
      }
    return pairs;
  }

  async function replace(pairs: Replacing, others: Paths, place: CommonParams, asked: Moment): Promise<void> {
    // Like is paired with like, so the kind of what is there also tells the kind of what comes.
    const [files, folders] = [[...pairs].filter(([, file]) => !isDir(file)), [...pairs].filter(([, file]) => isDir(file))];
    const changes = files.flatMap(([{ path: filePath }, { fileItemId, fileId: replacedStoreId }]) =>
      fileItemId === undefined ? [] : { fileItemId, filePath, replacedStoreId },
    );
    // Has to precede `uploadById`, which is given ids alone: the new paths are handed over here.
    if (changes.length > 0) await Transmitter.updateUploadMission(changes);
    await Transmitter.uploadById(changes.map(({ fileItemId }) => fileItemId));
    await Transmitter.uploadByPath(others, place);
    // One folder after another, each with the moment taken before the question.
    for (const [{ path }, { id }] of folders) await Transmitter.replaceFolder(id, path, place, asked);
  }

  async function upload(given: Paths, place: CommonParams): Promise<void> {
    const allowed = await withinLimits(given);
    if (allowed.length === 0) return;
    const namesakes = await findNamesakes(place.father_id, allowed.map(getFileBaseName));
    const paths = await withoutOwnCopies(allowed, namesakes);
    if (paths.length === 0) return;
    const pairs = await findReplaced(paths, namesakes);
    // Counted before the question, so an upload that the member then cancels is counted too.
    void Api.oss({ itemname: "add_upload_button", CropID: Logic.getCorpInfo().corpid }, { biz: "file" });

    if (pairs.size === 0) {
      // The mode matters only where no name is taken; after a question the paths go by
      // `uploadByPath`.
      if (store.state.config.newUploadMode) await Transmitter.newUploadByPath(paths, place);
      else await Transmitter.uploadByPath(paths, place);
      return;
    }
    // Taken before the question, since the answer may be long in coming and the folder can change
    // meanwhile.
    const asked = await Api.getMoment(place.space_id, place.father_id);
    if (!asked) throw new Error("nobody could tell later what was changed meanwhile");
    const answer = await ask([...pairs.values()]);
    // Keeping both sends all paths, the paired ones included.
    if (answer === "keep") await Transmitter.uploadByPath(paths, place);
    if (answer !== "replace") return;
    // What has no partner goes up as new. With "1.txt" and "4.txt" paired, "5.txt" is left for
    // `others`.
    const replacing = new Set(Array.from(pairs.keys(), ({ path }) => path));
    await replace(
      pairs,
      paths.filter((path) => !replacing.has(path)),
      place,
      asked,
    );
  }

  return {
    async handleShowOpenDialog(kind = Logic.isWindows() ? "file" : "all"): Promise<Paths> {
      try {
        return (await Transmitter.showOpenDialog(kind)).map(({ path }) => path);
      } catch (error) {
        // Closing the dialog without a choice arrives as an error with this mark and counts as
        // choosing nothing; other errors go on to the caller.
        if ((error as { readonly __CANCEL__?: boolean }).__CANCEL__) return [];
        throw error;
      }
    },
    // The default place is read when the call is made and handed to each step, so turning to
    // another folder during the question does not change where the files go. Without a folder
    // nothing happens.
    async handleFileUpload(paths, place = folder?.getCommonParams()): Promise<void> {
      if (paths.length === 0 || !place) return;
      try {
        await upload(paths, place);
      } catch (error) {
        logger.error("handleFileUpload err:", error);
        tellFailure(error);
      }
    },
  } satisfies Partial<FilesActions>;
}
