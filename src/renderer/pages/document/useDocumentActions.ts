/*
 * Gives a document's page the actions around the open document: its permissions, its link, saving
 * it to the drive, choosing files from there and finding a file there. The document is read
 * through current() when an action runs, so the page can change it without building these actions
 * again. Dialogs go through showDialog, which opens one at a time and otherwise answers undefined.
 * Sharing runs in steps: the handler gives the link, copyLink puts it on the clipboard, and the
 * reports to the server follow without holding anything up. Failures end here in a message, a log
 * entry or a fallback, depending on the action.
 */
import { defineAsyncComponent } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Vorlix_AdminLogType as LogType } from "@/common/wire/account";
import { SpaceType } from "@/common/wire/spaces";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { usePickableSpaces } from "@/renderer/files/picker/usePickableSpaces";
import { getDocHandler, isScrivoDoc, type OpenDocument } from "@/renderer/pages/document/documentHandlers";
import type { HostEvent } from "@/renderer/pages/document/start/messages";
import type { useDocumentDialogs } from "@/renderer/pages/document/useDocumentDialogs";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/**
 * The dialogs are loaded when one is first shown, so a page that never opens them doesn't pay for
 * their code.
 */
const FileAuthDialog = defineAsyncComponent(() => import("@/renderer/permissions/fileAuth/FileAuthDialog.vue"));
const AuthManageDialog = defineAsyncComponent(() => import("@/renderer/pages/document/oldPermissions/AuthManageDialog.vue"));
const SaveFileToNimbraDialog = defineAsyncComponent(() => import("@/renderer/files/picker/SaveFileToNimbraDialog.vue"));

/** What a document's page gets of a file that the member gives it. */
type GivenFile = Pick<
  UIFileItem,
  "id" | "name" | "type" | "size" | "topId" | "parentId" | "creatorVid" | "doc_id" | "doc_url" | "share_code"
>;

/**
 * For both places an empty string counts as not given.
 */
export type ChoiceOptions = Readonly<
  Partial<Record<"title" | "confirmButtonTitle" | "jumpToTopId" | "jumpToParentId", string>> & { isJumpToLettrio?: boolean }
>;

const logger = new Logger("renderer/document/useDocumentActions");

/** What a member can do with the document on view, beside writing in it. */
export function useDocumentActions(
  current: () => OpenDocument,
  { showDialog }: ReturnType<typeof useDocumentDialogs>,
  { openElsewhere, tellEvent }: { openElsewhere: (url: string) => void; tellEvent: (event: HostEvent) => void },
) {
  const platform = usePlatform();
  const { Api, Logic } = platform;
  const store = useStore();
  const spaces = usePickableSpaces();
  const { tips } = useMessages();
  // Asked for anew at each call, since the handler belongs to the document that is current at that
  // moment.
  const handler = () => getDocHandler(current(), platform);

  // An empty title falls back to the document's own name. The kind of id decides which of the two
  // dialogs opens, and only the second one reports a changed permission to the page, as a
  // permission_change event.
  function showAuthManageDlg(title: string): void {
    const { id, name } = current();
    const fileInfo = { name: title || name };
    if (isScrivoDoc(id))
      showDialog(FileAuthDialog, { docId: id, fileId: "", fileInfo, isNormalFile: false, isDir: false, from: "lettrioDeatail" });
    else
      showDialog(AuthManageDialog, {
        docId: id,
        name: fileInfo.name,
        // The id was taken when the dialog opened, so the event names that document even if
        // another has become current since.
        tellPage: (docAuth) => tellEvent({ event: "permission_change", value: { docId: id, docAuth } }),
      });
  }

  // The rights are asked for only after the copy has succeeded, and they decide only whether the
  // message offers the way to the permissions. If that request fails, rights is undefined and the
  // plain success message is shown.
  async function copyLink(link: string, title: string): Promise<void> {
    try {
      await Logic.copy(link);
      const rights = await Api.getFileAuth({ id: current().id, isNormalFile: false }).catch(() => undefined); // logged by the client
      const { auth, can_modify_share_auth } = rights ?? {};
      tips({
        type: "success",
        message: "已复制分享链接",
        ...(auth &&
          can_modify_share_auth && {
            operateDesc: "权限管理",
            operateHandler(tip) {
              // The message goes first, so that it doesn't stay up beside the dialog.
              tip.close();
              showAuthManageDlg(title);
            },
          }),
      });
      // Not awaited: the link is already copied, and a failed report must not turn that into the
      // error message below.
      Api.reportAdminLog({ logType: LogType.kAdminLogCopyLink, docId: current().id }).catch(() => {}); // logged by the client
    } catch (error) {
      logger.error("copyLink err:", error);
      // An error that isTold recognises gets no message of its own here, only the log entry.
      if (!isTold(error)) tips({ type: "error", message: "复制分享链接失败" });
    }
  }

  async function shareLink(title: string): Promise<void> {
    const { id: docId } = current();
    let link: string | undefined;
    try {
      link = await handler().getShareLink();
      // An empty link takes the same way as a failed request; otherwise nothing would be copied
      // and success reported.
      if (!link) throw new Error("the document has no link");
    } catch (error) {
      logger.error("getShareLink err:", error);
      if (!isTold(error)) tips({ type: "error", message: "复制分享链接失败" });
      return;
    }
    await copyLink(link, title);
    const reported = handler()
      .getShareCode()
      .then((shareCode = "") => Api.reportForward({ docId, docTitle: title, shareCode }));
    // Without this a failure to get the share code or to report would be an unhandled rejection,
    // as nobody awaits the chain.
    reported.catch(() => {}); // logged by the client
  }

  /** A team of one has but its own space. */
  async function firstSpace(): Promise<string> {
    // If the company can't be read, the answer is the same empty string as for a larger team, and
    // the dialog gets no starting place.
    const corp = await Logic.asyncGetCorpInfo().catch(() => undefined); // logged by the client
    if (!corp?.isPersonalCorp) return "";
    // The list is looked up in the store, so loading has to finish first.
    await spaces.load();
    return store.state.folder.spaceList.find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  }

  async function saveToNimbra(): Promise<void> {
    const { id: docId, shareCode } = current();
    // Taken before the dialog opens: getShareCode runs later, when the dialog asks, and must still
    // speak of the document that was on view at the start.
    const own = handler();
    // Who may not pass it on still has the link by which it was opened.
    const getShareCode = async (): Promise<string> => (await own.getShareCode().catch(() => undefined)) ?? shareCode; // logged by the client
    // firstSpace is awaited before showDialog is called, so the dialog appears only once its
    // starting place is known.
    showDialog(SaveFileToNimbraDialog, { docId, jumpToTopId: await firstSpace(), getShareCode });
  }

  /** Answers what was chosen; nothing when the member has changed their mind. */
  async function selectFromNimbra(options: ChoiceOptions): Promise<readonly GivenFile[] | undefined> {
    const { isJumpToLettrio, jumpToTopId, jumpToParentId = "", ...titles } = options;
    // For a member with vid 7 this is "d.7.o".
    const ownList = `d.${Logic.getCorpInfo().vid}.o`;
    // isJumpToLettrio wins over a given jumpToTopId, and firstSpace is asked only when neither is
    // there.
    const start = isJumpToLettrio ? ownList : jumpToTopId || (await firstSpace());
    return new Promise((resolve) => {
      const dialog = showDialog(SaveFileToNimbraDialog, {
        ...titles,
        title: titles.title || "选择文件",
        from: "selectFile",
        selectType: "file",
        jumpToTopId: start,
        jumpToFolderId: jumpToParentId,
        // The files are cut down by givenFile before they leave. A promise settles once, so the
        // closing that follows a confirmation can't replace them with undefined.
        confirmHandler: (files) => resolve(files.map(givenFile)),
      });
      // showDialog answers undefined while another dialog is open. Without the other branch the
      // caller would then wait forever.
      if (dialog) void dialog.closed.then(() => resolve(undefined));
      else resolve(undefined);
    });
  }

  /** Where it lies in the drive, if this machine knows it there. */
  async function openFileInNimbra(fileId: string, url: string): Promise<void> {
    try {
      const file = await Api.getFileInfoByFileId(fileId);
      // Thrown only to reach the catch below, which opens the address instead.
      if (!file?.local_id) throw new Error("the file is not known here");
      const place = { topId: file.space_id, parentId: file.father_id, id: file.file_id };
      await Logic.sendMessageToMainWindow("jumpToFilePosByOtherWindow", place);
    } catch (error) {
      logger.info("openFileInNimbra", error);
      // Taken for a failed lookup, an unknown file and a main window that couldn't be reached
      // alike, so the member gets to the file in one way or the other.
      openElsewhere(url);
    }
  }

  return { showAuthManageDlg, copyLink, shareLink, saveToNimbra, selectFromNimbra, openFileInNimbra };
}

/** Neither its place on this machine nor who else may open it. */
const givenFile = (file: UIFileItem): GivenFile => {
  // The fields are picked by name, so a field added to UIFileItem later stays out of the page
  // until it is listed here and in GivenFile.
  const { id, name, type, size, topId, parentId, creatorVid, doc_id, doc_url, share_code } = file;
  return { id, name, type, size, topId, parentId, creatorVid, doc_id, doc_url, share_code };
};
