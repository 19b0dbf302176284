/*
 * Turns the card of a copy into field descriptions that a text can insert. The card is decrypted
 * and parsed, share addresses for its files are fetched in one request, and the result lists files
 * first, then documents, then forms. Any failure on the way rejects the whole reading, so the
 * caller has to handle it.
 */
import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import { documentAddressOf } from "@/common/wire/documents";
import type { FileFieldInfo } from "@/renderer/editor/fileFieldInfo";
import { cardStart } from "@/renderer/files/operations/useSystemClipboard";
import { getFileExt } from "@/renderer/items/fileNames";
import { usePlatform } from "@/renderer/platform/platform";

type Card = {
  readonly files?: ReadonlyArray<{ readonly file_id?: string; readonly file_name: string }>;
  /** `docType` 0 is a text, 1 a sheet. */
  readonly documents?: ReadonlyArray<{
    readonly docId: string;
    readonly title?: string;
    readonly docType?: number;
    readonly shareCode?: string;
  }>;
  /**
   * Forms bring their finished address along, so nothing has to be asked or built for them.
   */
  readonly forms?: ReadonlyArray<Readonly<Record<"title" | "link" | "formId", string>>>;
};

/** Reads what was copied in a window of the drive, from the card that lies on the clipboard. It names no spaces. */
export function useCopiedFiles(): (card: string) => Promise<readonly FileFieldInfo[]> {
  const { Api, Logic } = usePlatform();
  return async (card) => {
    // The prefix is not part of the encrypted text and has to go before decryption; a card without
    // it is taken as it is.
    const text = card.startsWith(cardStart) ? card.slice(cardStart.length) : card;
    const { files = [], documents = [], forms = [] } = JSON.parse(await Logic.halyx_decryptKeyWithToken(text)) as Card;
    // Files without an id are left out of the request only. They still appear in the result, with
    // an empty id and address.
    const ids = files.flatMap(({ file_id: id }) => id ?? []);
    const found = ids.length > 0 ? await Api.getShareUrlsByFileIds({ fileIds: ids }) : undefined;
    // Without a request, `found` is undefined and the map is simply empty.
    const addresses = new Map(found?.share_urls.map(({ file_id: id, share_url: address }) => [id, address]));
    const online = { fileType: "Lettrio", spaceId: "" } as const;
    return [
      ...files.map(({ file_id: fileId = "", file_name: fileName }): FileFieldInfo => {
        // A file for which the server gave no address is kept and can still be named.
        const fileUrl = addresses.get(fileId) ?? "";
        return { fileName, fileType: "Nimbra", fileExt: getFileExt(fileName), fileId, spaceId: "", fileUrl };
      }),
      ...documents.map(({ docId: id, title = "", docType, shareCode = "" }): FileFieldInfo => {
        // Only 1 makes a sheet, giving "excel" in the address and "xls" as the extension. Any
        // other value, or none, gives "word" and "doc".
        const kind = docType === 1 ? "excel" : "word";
        const fileUrl = documentAddressOf(REQUEST_ORIGIN, { page: "document", kind, id, shareCode });
        return { ...online, fileName: title, fileExt: docType === 1 ? "xls" : "doc", fileId: id, fileUrl };
      }),
      ...forms.map(({ title: fileName, link: fileUrl, formId: fileId }): FileFieldInfo => ({
        ...online,
        fileName,
        fileExt: "form",
        fileId,
        fileUrl,
      })),
    ];
  };
}
