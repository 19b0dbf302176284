/*
 * Translates between copied files or documents and what the board can hold. One way, a payload
 * becomes one text message followed by a card message for each document and form. The other way,
 * the card in an editor becomes a payload with a single document or form, or none at all.
 */
import type { RichMessage } from "@/common/contract/boardRecords";
import { textMessage } from "@/renderer/pages/blackboard/components/messageEditor/editor/readCopiedHtml";
import type { LettrioItem } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import type { DocLinkType } from "@/renderer/pages/blackboard/content/linkCards";

type Text = string | number;
type CopiedFile = {
  readonly file_id?: string;
  readonly file_name: string;
  readonly file_url?: string;
  /** It comes as a picture: no text tells of it. */
  readonly isImage?: boolean;
};

/** Files and documents as the drive's windows and Halyx copy them. */
export type CardPayload = {
  readonly documents?: ReadonlyArray<{
    readonly docId: string;
    readonly shareCode?: string;
    readonly title?: string;
    /** 0 a text, 1 a sheet, 2 a form, 3 a link of the drive. */
    readonly docType?: number;
    readonly creatorVid?: Text;
    readonly thumb_url?: string;
    readonly platformType?: number;
    readonly url?: string;
  }>;
  readonly forms?: ReadonlyArray<Readonly<Record<"title" | "desc" | "link" | "imgUrl" | "formId", string>>>;
  readonly links?: ReadonlyArray<{ readonly url: string }>;
  readonly files?: readonly CopiedFile[];
};

const cardMessage = (link_url: string, title: string, more: object): RichMessage => ({
  contenttype: 13,
  "hx_richmessage_bb.LINK_MESSAGE": { link_url, title, "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { title, ...more } },
});

/** Nothing for an empty payload. */
export function parseBufferDataFromClipBoard({
  documents = [],
  forms = [],
  files = [],
  links = [],
}: CardPayload): readonly RichMessage[] | undefined {
  if (documents.length + forms.length + files.length + links.length === 0) return undefined;
  // An empty file_url counts as none, hence || here. The blank behind each entry keeps neighbours
  // apart: b.pdf without an address gives "[文件] b.pdf ".
  const names = files.filter(({ isImage }) => !isImage).map(({ file_name, file_url }) => `${file_url || `[文件] ${file_name}`} `);
  const text = names.join("") + links.map(({ url }) => `${url}\n`).join("");
  // The text message comes first even when its text is empty, as for a payload of documents or of
  // pictures alone.
  return [
    textMessage(text),
    ...documents.map(({ url = "", title = "", shareCode = "", creatorVid, docType = 0 }) =>
      cardMessage(url, title, { doc_share_code: shareCode, creator_id: String(creatorVid || ""), doc_type: docType }),
    ),
    ...forms.map(({ link, title }) => cardMessage(link, title, {})),
  ];
}

/**
 * A kind that is missing here, like no kind at all, ends up as 0 in genFileData.
 */
const kinds: Partial<Record<DocLinkType, number>> = { word: 0, excel: 1, collect: 2, drive: 3 };

/** The document that stands in the editor, as others paste it. */
export function genFileData(card: LettrioItem, kind: DocLinkType | undefined): CardPayload | undefined {
  const { doc_url: url, name: title, creatorVid } = card;
  // The base serves only to parse a doc_url without a host; url itself is passed on unchanged.
  const query = new URL(url, "https://card").searchParams;
  const docId = query.get("docid");
  const docType = (kind && kinds[kind]) ?? 0;
  const shareCode = card.share_code || (query.get("scode") ?? "");
  // A docid decides first: a form that has one goes as a document with docType 2.
  if (docId)
    return {
      documents: [{ docId, shareCode, title, docType, creatorVid: creatorVid || 0, thumb_url: "", platformType: 3, url }],
    };
  const formId = query.get("formId") ?? query.get("form_id") ?? "";
  // Without a docid only the kind "collect" can still be copied, even with an empty formId; for
  // others there is no payload.
  return docType === 2 ? { forms: [{ title, desc: "", link: url, imgUrl: "", formId }] } : undefined;
}
