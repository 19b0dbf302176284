/*
 * Turns files into the records and cards that Halyx takes, for forwarding and for the clipboard.
 * Forms and folders share cardsOf, which asks for their share addresses in one request and adds
 * what differs by kind. For the clipboard, genCopyPathForHalyx gathers documents, files and form
 * cards into a record, then enciphers it whole on Windows or in small parts elsewhere. Failed
 * address requests and failed enciphering are logged and give empty lists instead of rejections.
 */
import { cardPictures } from "@/common/packageFacts";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isDir, isLettrio, isNormalFile, isPollaro } from "@/renderer/items/fileItemRules";
import { isWordDocType } from "@/renderer/items/entryTypes";
import { cardStart } from "@/renderer/files/operations/useSystemClipboard";
import { useI18n } from "@/renderer/i18n/i18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type Files = readonly UIFileItem[];
type Card = Readonly<Record<"title" | "desc" | "link" | "imgUrl" | "formId", string>>;

const logger = new Logger("renderer/BaseMixinOperation");
/** Halyx on a Mac reads so many entries of a card. */
const mostOnMac = 10;

/**
 * Each filter keeps the order of the choice, so a group can be matched by index with answers that
 * come back in the same order.
 */
export const partitionByFileType = (files: Files) => ({
  lettrio: files.filter(isLettrio),
  files: files.filter(isNormalFile),
  folders: files.filter(isDir),
  forms: files.filter(isPollaro),
});

export const genLettrioForwardHalyxParams = (documents: Files) =>
  documents.map(({ doc_id: docId, share_code: shareCode, name: title, type, creatorVid, thumbFileId }) => ({
    docId,
    shareCode,
    title,
    docType: isWordDocType(type) ? 0 : 1,
    creatorVid: String(creatorVid),
    thumb_url: thumbFileId || "",
    platformType: 3,
  }));

/** Files, folders and documents as Halyx shows them in a chat. */
export function useHalyxCards() {
  const { Api, Logic } = usePlatform();
  const { account } = useStore().state;
  const { translate } = useI18n();

  /** A failure leaves these cards out: the other files go all the same. */
  async function cardsOf(files: Files, describe: (file: UIFileItem, invitation: string) => Omit<Card, "title" | "link">) {
    if (files.length === 0) return [];
    try {
      const { share_urls: urls = [] } = (await Api.getShareUrlsByFileIds({ fileIds: files.map(({ id }) => id) })) ?? {};
      // Matching by file_id makes the order of the answer irrelevant.
      const byId = new Map(urls.map((url) => [url.file_id, url]));
      return files.flatMap((file): readonly Card[] => {
        const url = byId.get(file.id);
        // A file without an address is left out, so the result can be shorter than the input; the
        // forwarding code counts on that difference to see what is missing.
        return url ? [{ title: file.name, link: url.share_url, ...describe(file, url.form_desc || "") }] : [];
      });
    } catch (error) {
      logger.error("error:", error);
      return [];
    }
  }

  const getPollaroParams = (forms: Files) =>
    cardsOf(forms, ({ doc_id: formId }, desc) => ({ desc, imgUrl: cardPictures.form, formId }));

  async function getFolderParams(folders: Files): Promise<readonly Card[]> {
    if (folders.length === 0) return [];
    // The name is a nicety: if the request fails, own is undefined and the account's nickname
    // stands in, as it does for an empty name.
    const [own] = await Api.getMemberInfoList({ type: 1, list: [Logic.getCorpInfo().vid] }).catch(() => []);
    const desc = translate("{x}分享了Nimbra文件夹", { x: own?.name || account.nickname });
    return cardsOf(folders, () => ({ desc, imgUrl: cardPictures.folder, formId: "" }));
  }

  const encipher = async (record: object): Promise<string> =>
    cardStart + (await Logic.halyx_encryptKeyWithToken(JSON.stringify(record)));

  /** What Halyx pastes when the files are copied here. */
  async function genCopyPathForHalyx(chosen: Files): Promise<readonly string[]> {
    const { lettrio, files, forms } = partitionByFileType(chosen);
    // Folders are not part of the record, so copying only folders leaves its three lists empty.
    const record = {
      documents: genLettrioForwardHalyxParams(lettrio),
      files: files.map(({ id, name, size }) => ({ file_id: id, file_name: name, file_size: String(size) })),
      forms: await getPollaroParams(forms),
    };
    try {
      if (Logic.isWindows()) return [await encipher(record)];
      // Each part holds entries of a single kind. 23 files make ceil(23 / 10) = 3 parts with 10,
      // 10 and 3 entries, and an empty kind makes none.
      const parts = Object.entries(record).flatMap(([kind, entries]) =>
        Array.from({ length: Math.ceil(entries.length / mostOnMac) }, (_one, index) => ({
          [kind]: entries.slice(index * mostOnMac, (index + 1) * mostOnMac),
        })),
      );
      // The await keeps a rejection inside this try; without it the caller would get the error
      // instead of an empty list. One part that fails discards them all.
      return await Promise.all(parts.map(encipher));
    } catch (error) {
      logger.error("genCopyPathForHalyx error", error);
      return [];
    }
  }

  return { getPollaroParams, getFolderParams, genCopyPathForHalyx };
}
