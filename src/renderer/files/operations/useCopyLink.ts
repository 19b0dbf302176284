/*
 * Takes one file's share link from the server to the clipboard and then reports the outcome. The
 * steps run strictly in turn, link, clipboard, note, so that success is shown only once the text
 * has been copied. A throw in one of them ends in a single catch, which logs it and shows an error
 * tip unless the user has been told already. The kind that the caller passes runs through all
 * steps and decides the wording, whether rights are shown and which reports go out.
 */
import type { LinkAuth } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import type { Note } from "@/renderer/components/overlay/messages";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isDir, isLettrio } from "@/renderer/items/fileItemRules";
import { addressesOf, describeLinkAuth } from "@/renderer/permissions/shareTexts";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesActions } from "@/renderer/files/filesPage";
import { fetchShareLink, type SharedLink } from "@/renderer/files/operations/shareLinks";
import RowTip from "@/renderer/files/rowTip/RowTip.vue";
import { useI18n } from "@/renderer/i18n/i18n";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

type Kind = Parameters<FilesActions["copyLinkMixinOperation"]>[1];

/** Copies the link of a file with a sentence for those who get it, and tells what they may do with it. */
export function useCopyLink() {
  const { Api, Logic } = usePlatform();
  const bus = useBus();
  const messages = useMessages();
  const { openDialog } = useDialogs();
  const { translate } = useI18n();
  const { mxAuth_hasFileAuthToActionByFile } = useFileAuth();
  const { reportcopyLettrioLink } = useFileReports();
  const logger = new Logger("renderer/BaseMixinOperation");

  async function fetchLink(file: UIFileItem, kind: Kind): Promise<SharedLink | undefined> {
    const answer = await fetchShareLink(Api, file, kind);
    // Sent without waiting, and its failure is swallowed, so that a lost report can't spoil the
    // copy.
    if (answer?.share_url && kind === "newLettrio")
      Api.reportForward({ docId: file.doc_id, docTitle: file.name, shareCode: answer.share_code ?? "" }).catch(() => {}); // logged by the client
    return answer;
  }

  async function writeLink(url: string, file: UIFileItem, kind: Kind): Promise<void> {
    // Missing user info leaves the name empty instead of failing the copy.
    const { nickname: userName = "" } = (await Logic.asyncGetUserInfo()) ?? {};
    const type = kind === "normalFile" ? translate("Nimbra文件") : "Lettrio";
    const values = { userName, type, fileName: file.name };
    const sentence = translate("[{userName}] 分享了[{type}]「[{fileName}]」，仅企业成员可查看 -", values);
    const config = (await Api.halyx_getHalyxAdminServerConfig()) || {};
    await Logic.copy(sentence + addressesOf(url, config, translate));
  }

  async function tellCopied(
    file: UIFileItem,
    kind: Kind,
    auth: LinkAuth | undefined,
    allowChange: boolean,
    source: string,
  ): Promise<void> {
    const title = kind === "pollaro" ? "已复制填写链接" : "已复制分享链接";
    const rights = auth && kind !== "pollaro" ? describeLinkAuth(auth, isLettrio(file)) : "";
    const hasRights = kind === "normalFile" || kind === "newLettrio";
    // The right is asked for last: without the caller's consent, or for "pollaro" and
    // "oldLettrio", the answer is false and no check is made.
    const mayChange =
      allowChange && hasRights && (await mxAuth_hasFileAuthToActionByFile(OperationCodes.kOperation_ObjAuthInfo, file));
    const referenceDomId = `fileList_item_${file.fileItemId}`;
    // Either false or the button with its handler. Spreading false adds nothing, so the notes
    // below need no case of their own.
    const change = mayChange && {
      operateDesc: "更改",
      operateHandler(tip: Pick<Note, "close">) {
        tip.close();
        bus.emit("fileOperation_showFileAuthDialog", [file]);
        reportChange(file);
      },
    };
    // The row tip hangs on the row's element, so it needs that row in the document. It is looked
    // up after the awaits above, as the list may have changed meanwhile.
    if (source === "DialogOrTopFile" || source === "Preview" || kind === "pollaro" || !document.getElementById(referenceDomId)) {
      messages.tips({ type: "success", message: title, ...change });
      return;
    }
    // The handler reads tip only when it is clicked, and by then openDialog has returned it.
    const tip = openDialog(RowTip, {
      title,
      desc: rights && `${translate("当前权限：")}${translate(rights)}`,
      referenceDomId,
      ...(document.querySelector(".virtualList_body_content-grid")
        ? { arrowType: "horizontal", offsetX: 6, offsetY: 12 }
        : { offsetY: 2 }),
      ...(change && { ...change, operateHandler: () => change.operateHandler(tip) }),
    });
  }

  function reportChange(file: UIFileItem): void {
    const { corpid: CropID, vid: Vid } = Logic.getCorpInfo();
    const type = isDir(file) ? "folder" : isLettrio(file) ? "lettrio" : "file";
    void Api.oss({ itemname: "file_operate_share_link_get_control", CropID, Vid, type }, { biz: "fileOperate" });
  }

  return {
    async copyLinkMixinOperation(file, kind, allowChange = true, source = "Drive"): Promise<void> {
      try {
        const { share_url: url, share_auth: auth } = (await fetchLink(file, kind)) ?? {};
        // An answer without an address takes the same way out as a failed request.
        if (!url) throw new Error("shareUrl is empty");
        await writeLink(url, file, kind);
        await tellCopied(file, kind, auth, allowChange, source);
        if (kind === "newLettrio" || kind === "oldLettrio") reportcopyLettrioLink(file, source);
      } catch (error) {
        logger.error("copyLinkMixinOperation err:", error);
        const message = kind === "pollaro" ? "获取填写链接失败" : "获取分享链接失败";
        if (!isTold(error)) messages.tips({ type: "error", message });
      }
      // Stands after the catch, so it counts failed attempts as well as successful ones.
      void Api.moniter({ sublogid: Logic.isWindows() ? 16 : 17 }, { biz: "nimbra_IDKey" });
    },
  } satisfies Partial<FilesActions>;
}
