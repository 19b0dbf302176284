/*
 * Starts uploads for pictures and files and puts nodes for them into the text at once. A node
 * carries only an `uploadId`; progress, failure and the final attributes are kept in a map under
 * that id, and an empty-handed transaction makes the editor look at them again. Uploads begin
 * while `put` makes the content, so nothing is sent when the place is gone. Pictures go through
 * the API as base64, other files through an `Attachments` object that is opened once for each
 * space.
 */
import type { Editor } from "@tiptap/core";
import { onScopeDispose } from "vue";
import { SpaceType } from "@/common/wire/spaces";
import { useMessages } from "@/renderer/components/overlay/overlays";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import type { Put } from "@/renderer/editor/uploads/awaitArrival";
import type { Attachments } from "@/renderer/editor/uploads/Attachments";
import type { SentFiles } from "@/renderer/editor/uploads/SentFiles";
import { showUploads, type Upload } from "@/renderer/editor/uploads/RunningUploads";
import { usePickableSpaces } from "@/renderer/files/picker/usePickableSpaces";
import { useI18n } from "@/renderer/i18n/i18n";
import { getFileExt } from "@/renderer/items/fileNames";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";
import { measurePicture } from "@/renderer/utils/measurePicture";
import { readBase64 } from "@/renderer/utils/readBase64";

const largestPictureBytes = 10 * 1024 * 1024;
const mostFiles = 200;

type OnProgress = (share: number) => void;
type Started = Upload & {
  /** Also after a failure. */
  readonly begin: () => Promise<void>;
  /** Of a picture, until the server has it. */
  readonly preview?: string;
};

/** Nothing for a file that only has a picture's name: all readers would see a broken one. */
async function showPicture(file: File): Promise<{ readonly file: File; readonly preview: string } | undefined> {
  const preview = URL.createObjectURL(file);
  try {
    // A picture that can't be measured rejects here, and its address is given back at once.
    await measurePicture(preview);
    return { file, preview };
  } catch {
    URL.revokeObjectURL(preview);
    return undefined;
  }
}

/** Sends local pictures and files to where the text is written. One that fails waits there for another try. */
export function useUploads(editor: () => Editor | undefined, spaceId: () => string | undefined, sentFiles: () => SentFiles) {
  const { Api, Logic } = usePlatform();
  const { state } = useStore();
  const { toast } = useMessages();
  const { translate } = useI18n();
  const tellFailure = useFailureNote();
  const spaces = usePickableSpaces();

  const uploads = new Map<string, Started>();
  // Previews last as long as the scope, so a picture whose upload failed can still be shown while
  // it waits.
  onScopeDispose(() => uploads.forEach(({ preview }) => preview && URL.revokeObjectURL(preview)));

  function show(): void {
    const writing = editor();
    // A transfer can outlast its editor, and a destroyed view must not get a transaction.
    if (writing && !writing.isDestroyed) writing.view.dispatch(showUploads(writing.state.tr));
  }

  /** Answers the id that the text has for it until it has ended. */
  function start(
    file: File,
    send: (onProgress: OnProgress) => Promise<Readonly<Record<string, string>>>,
    preview?: string,
  ): string {
    const id = crypto.randomUUID();
    const upload: Started = {
      progress: 0,
      hasFailed: false,
      preview,
      // Catches what `send` throws, so callers need not wait for it or handle a rejection. A retry
      // runs the same `send` again from the start.
      async begin() {
        Object.assign(upload, { progress: 0, hasFailed: false });
        try {
          // Set only once `send` has succeeded; until then, and after a failure, the upload has no
          // attributes from this try.
          upload.attributes = await send((share) => {
            upload.progress = share;
            show();
          });
        } catch (error) {
          upload.hasFailed = true;
          tellFailure(error, translate("上传文件 {0} 失败，请重试", [file.name]));
        }
        show();
      },
    };
    // Registered before it begins, so that the id can be looked up from the first progress report
    // on.
    uploads.set(id, upload);
    void upload.begin();
    return id;
  }

  /** By the space that the text belongs to. */
  const attachments = new Map<string, Promise<{ readonly spaceId: string; readonly to: Attachments }>>();
  async function openAttachments(space: string) {
    const { Attachments: Made } = await import("@/renderer/editor/uploads/Attachments");
    const { corpid: corp_id, vid } = Logic.getCorpInfo();
    let space_id: string | undefined = space;
    // An empty space means the member's own one, which is looked up in the store after the list of
    // spaces has loaded.
    if (!space_id) {
      await spaces.load();
      space_id = state.folder.spaceList.find(({ type }) => type === SpaceType.spaceSelf)?.id;
    }
    if (!space_id) throw new Error("the member's own space is not known");
    return { spaceId: space_id, to: new Made(Logic.serverBase, { corp_id, vid, space_id }) };
  }

  async function sendFile(
    file: File,
    { space, sent }: { readonly space: string; readonly sent: SentFiles },
    onProgress: OnProgress,
  ): Promise<Readonly<Record<string, string>>> {
    // The promise is stored, not its result: ten files added together for one space wait for one
    // opening instead of starting ten.
    const opened = attachments.get(space) ?? openAttachments(space);
    attachments.set(space, opened);
    opened.catch(() => attachments.delete(space)); // the next try asks again
    const { to, spaceId: place } = await opened;
    const fileId = await to.send(file, onProgress);
    // Noted before the link is asked for. If that request fails, the file is already on the server
    // and still has to go when the text is given up.
    sent.add(fileId);
    const link = await Api.getShareUrlByFileId({ fileId, fileType: "normalFile" }).catch((error: unknown) => {
      if (!space) throw error; // by nothing else could colleagues open it
    });
    // In a named space a missing link is tolerated and leaves `fileUrl` empty; without one the
    // error has been thrown above and the upload counts as failed.
    return { fileId, spaceId: place, fileUrl: link?.share_url ?? "" };
  }

  // Reports no progress, so a picture stays at 0 until its attributes arrive. A reply without an
  // address is treated as a failure.
  async function sendPicture(file: File): Promise<{ readonly src: string }> {
    const { url = "" } = (await Api.uploadimg(await readBase64(file))) ?? {};
    if (!url) throw new Error("the server has no address for the picture");
    return { src: url };
  }

  function addFiles(files: readonly File[], put: Put): void {
    const place = { space: spaceId() ?? "", sent: sentFiles() }; // the window may go over to another text
    const fieldOf = (file: File) => {
      const { name: fileName } = file;
      const info: Partial<FileFieldInfo> = { fileName, fileType: "Nimbra", fileExt: getFileExt(fileName) };
      return { type: "fileField", attrs: { ...info, uploadId: start(file, (onProgress) => sendFile(file, place, onProgress)) } };
    };
    // `start` runs inside the function given to `put`. If `put` doesn't call it, no upload begins.
    if (files.length > 0) put(() => files.map(fieldOf));
  }

  return {
    uploads: uploads as ReadonlyMap<string, Started>,
    // Does nothing for an unknown id or an upload that hasn't failed. `begin` clears `hasFailed`
    // before its first wait, so a second click can't start the same upload twice.
    retry: (id: string): void => void (uploads.get(id)?.hasFailed && uploads.get(id)?.begin()),

    async addPictures(files: readonly File[], put: Put): Promise<void> {
      // The limit itself still passes: 10,485,760 bytes are taken, one more is not. Files that are
      // too large are left out and the others go on.
      const small = files.filter(({ size }) => size <= largestPictureBytes);
      if (small.length < files.length) toast({ type: "none", message: "图片上传限制10M" });
      // Waits for all previews, then drops the unreadable ones; the rest keep the order they came
      // in.
      const shown = (await Promise.all(small.map(showPicture))).flatMap((one) => one ?? []);
      if (shown.length < small.length) toast({ type: "error", message: "上传图片失败，请重试" });
      const pictureOf = ({ file, preview }: (typeof shown)[number]) => ({
        type: "image",
        attrs: { uploadId: start(file, () => sendPicture(file), preview) },
      });
      if (shown.length > 0) put(() => shown.map(pictureOf));
    },

    addFiles,
    /** Chosen from a list, where so many are a mistake. Hands that drop them mean it. */
    addChosenFiles(files: readonly File[], put: Put): void {
      // All or nothing: 200 files are added, while of 201 none is.
      if (files.length <= mostFiles) addFiles(files, put);
      else toast({ type: "none", message: translate("一次最多上传{x}个文件", { x: mostFiles }) });
    },
  };
}
