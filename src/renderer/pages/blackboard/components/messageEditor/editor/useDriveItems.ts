/*
 * Carries files and documents of the drive into messages and back to the clipboard. Items that
 * were picked and cards that were copied both become a `CardPayload`, from which
 * `parseBufferDataFromClipBoard` makes the messages. On the clipboard a payload is encrypted JSON:
 * `handleCopyFile` writes it behind `cardStart`, and `pasteFromNimbra` takes that off and decrypts
 * the rest. Addresses are asked for item by item, and one that can't be had leaves its item
 * without an address instead of stopping the others.
 */
import type { RichMessage } from "@/common/contract/boardRecords";
import type { CopiedContent } from "@/common/contract/shellModules";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import { documentAddressOf } from "@/common/wire/documents";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import { fetchShareLink } from "@/renderer/files/operations/shareLinks";
import { cardStart, useSystemClipboard } from "@/renderer/files/operations/useSystemClipboard";
import SaveFileToNimbraDialog from "@/renderer/files/picker/SaveFileToNimbraDialog.vue";
import { isWordDocType } from "@/renderer/items/entryTypes";
import { isDir, isLettrio, isPollaro } from "@/renderer/items/fileItemRules";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import {
  genFileData,
  parseBufferDataFromClipBoard,
  type CardPayload,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/cardPayload";
import { isPictureName, lastPart } from "@/renderer/pages/blackboard/components/messageEditor/editor/pictureNames";
import type { ReadMessages } from "@/renderer/pages/blackboard/components/messageEditor/editor/readCopiedHtml";
import { useLinkKind } from "@/renderer/pages/blackboard/components/messageEditor/editor/useLinkKind";
import type { LettrioItem } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/pages/blackboard/useDriveItems");

/** Files and documents of the drive, on their way into a message and out of it. */
export function useDriveItems() {
  const { Api, Logic } = usePlatform();
  const { store } = useBoardWindow();
  const { openDialog } = useDialogs();
  const clipboard = useSystemClipboard();

  const kindOf = useLinkKind();

  /** "" for one that can't be shared: its name stands in the text. */
  const addressOf = async (file: UIFileItem): Promise<string> => {
    const link = await fetchShareLink(Api, file).catch((error: unknown) => logger.warn("no address", error));
    return link?.share_url ?? "";
  };

  async function messagesOfItems(items: readonly UIFileItem[]): Promise<readonly RichMessage[]> {
    // All addresses are asked for at once; the result keeps the order of `items`.
    const shared = await Promise.all(items.map(async (file) => ({ file, url: await addressOf(file) })));
    // Ordinary files, and also documents and forms without an address. A document whose link
    // failed is thus listed under `files` with its name and "", and not under `documents`.
    const texts = shared.filter(({ file, url }) => (!isLettrio(file) && !isPollaro(file)) || url === "");
    // `includes` compares the objects themselves, which works because all three lists are filtered
    // from `shared`.
    const documents = shared.filter((one) => isLettrio(one.file) && !texts.includes(one));
    const forms = shared.filter((one) => isPollaro(one.file) && !texts.includes(one));
    const payload: CardPayload = {
      files: texts.map(({ file, url }) => ({ file_name: file.name, file_url: url })),
      documents: documents.map(({ file, url }) => ({
        docId: file.doc_id,
        shareCode: file.share_code,
        title: file.name,
        docType: isWordDocType(file.type) ? 0 : 1,
        creatorVid: file.creatorVid,
        url,
      })),
      forms: forms.map(({ file, url }) => ({ title: file.name, desc: "", link: url, imgUrl: "", formId: file.doc_id })),
    };
    return parseBufferDataFromClipBoard(payload) ?? [];
  }

  /** Folders are on no card: the windows of the drive have told of them. */
  async function copiedFolders(): Promise<readonly UIFileItem[]> {
    const { fileInfos, clipboard: digest } = store.state.blackboard;
    // The store may still hold folders from an earlier copy. They count only while the digest kept
    // with them equals that of the clipboard now; after something else was copied the answer is
    // empty.
    const folders = fileInfos.filter(isDir);
    if (folders.length === 0 || digest === "") return [];
    return (await Logic.getClipborad().digest()) === digest ? folders : [];
  }

  /** What was copied in a window of the drive. Pictures that lie on this machine come as pictures, other files by their addresses. */
  async function pasteFromNimbra({ card, files }: CopiedContent): Promise<ReadMessages> {
    // A card is taken with or without its prefix.
    const text = card.startsWith(cardStart) ? card.slice(cardStart.length) : card;
    // Rejects when the text can't be decrypted or is no JSON, so the caller has to deal with that.
    const payload = JSON.parse(await Logic.halyx_decryptKeyWithToken(text)) as CardPayload;
    // By file name, since that is what a card and a path have in common. Of two paths with the
    // same name the later one stays.
    const pictures = new Map(files.filter(isPictureName).map((path) => [lastPart(path), path]));
    const messages = parseBufferDataFromClipBoard({
      forms: payload.forms,
      documents: payload.documents?.map((document) => {
        const { docId: id, shareCode = "", docType, url } = document;
        // A `docType` of 1 leads to "excel", all else to "word". This matters only for documents
        // that came without a `url`, whose address is put together here.
        const kind = docType === 1 ? "excel" : "word";
        return { ...document, url: url || documentAddressOf(REQUEST_ORIGIN, { page: "document", kind, id, shareCode }) };
      }),
      files: await Promise.all(
        (payload.files ?? []).map(async (file) => {
          // Marked as a picture and given no address: its path goes back in `pictures` for the
          // caller to add.
          if (pictures.has(file.file_name)) return { ...file, isImage: true };
          const { file_id: fileId = "", file_url } = file;
          // Asked only when the card has no address but an id. If the request fails, the file
          // stays in the message without an address.
          const link =
            file_url || !fileId ? undefined : await Api.getShareUrlByFileId({ fileId, fileType: "normalFile" }).catch(() => {}); // logged by the client
          return { ...file, file_url: file_url || link?.share_url };
        }),
      ),
      links: [
        ...(payload.links ?? []),
        ...(await Promise.all((await copiedFolders()).map(async (folder) => ({ url: await addressOf(folder) })))),
      ],
    });
    return { messages: messages ?? [], pictures: [...pictures.values()] };
  }

  /** Nothing when it can't be known: the message goes without. */
  async function findCreator({ doc_url }: LettrioItem): Promise<string | undefined> {
    const found = await Api.batchGetShareUrlInfo({ share_urls: [doc_url] }).catch(() => undefined); // logged by the client
    // The one address that was asked for has its answer in the first place; an empty list gives
    // nothing.
    return found?.share_url_infos[0]?.creater_vid;
  }

  return {
    kindOf,
    findCreator,
    messagesOfItems,
    pasteFromNimbra,
    /** Nothing when the member has changed their mind. */
    selectFromNimbra: (): Promise<readonly UIFileItem[]> =>
      new Promise((resolve) => {
        // The promise is settled by whichever comes first. After a confirmed choice the empty list
        // from closing has no effect, and closing without a choice gives that empty list, so the
        // caller is never left waiting.
        const dialog = openDialog(SaveFileToNimbraDialog, {
          title: "选择文件",
          from: "selectFile",
          selectType: "file",
          jumpToTopId: `d.${store.state.blackboard.WHOAMI}.o`,
          confirmHandler: resolve,
        });
        void dialog.closed.then(() => resolve([]));
      }),
    async handleCopyFile(card: LettrioItem): Promise<void> {
      // If the card yields no payload, the clipboard is given no files and no card.
      const payload = genFileData(card, kindOf(card.doc_url));
      await clipboard.writeFiles(
        [],
        payload ? [cardStart + (await Logic.halyx_encryptKeyWithToken(JSON.stringify(payload)))] : [],
      );
    },
  };
}
