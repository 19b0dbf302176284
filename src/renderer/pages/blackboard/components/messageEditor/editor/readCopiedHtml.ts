/*
 * Turns copied HTML into messages and picture paths. The page is parsed, then its tree is
 * rewritten step by step so that list numbers, indents, line breaks and addresses become plain
 * text, and at the end the body's text is read in one go. The order matters, since each step works
 * on what the earlier ones left. Links to documents leave the text and become cards, which come
 * before the text in the result.
 */
import type { RichMessage } from "@/common/contract/boardRecords";
import { isPictureName } from "@/renderer/pages/blackboard/components/messageEditor/editor/pictureNames";
import type { DocLinkType } from "@/renderer/pages/blackboard/content/linkCards";

type CopiedHtml = {
  readonly html: string;
  /** It was copied in a chat of Halyx: only then does it name pictures of this machine. */
  readonly isOfHalyx: boolean;
  /**
   * Only those with a picture's ending are used, and only if `isOfHalyx` is set.
   */
  readonly files: readonly string[];
};

type Reading = {
  readonly kindOf: (link: string) => DocLinkType | undefined;
  /** What is bold or code gets the signs that make it so. */
  readonly hasMarks: boolean;
};

export type ReadMessages = { readonly messages: readonly RichMessage[]; readonly pictures: readonly string[] };

const stickerMark = "[自定义表情]";
/**
 * Kinds without a number here still get a card, but one whose document holds just the title.
 */
const documentTypes: Partial<Record<DocLinkType, number>> = { word: 0, excel: 1 };

export const textMessage = (content: string): RichMessage => ({
  "hx_richmessage_bb.RICH_MESSAGE": { messages: [{ content_type: 0, text_msg: { content } }] },
});

/** The card of a document or form; nothing for other links, which stay text. */
function docLinkToMessage(link_url: string, title: string, kindOf: Reading["kindOf"]): RichMessage | undefined {
  const kind = kindOf(link_url);
  if (!kind || kind === "drive") return undefined;
  const doc_type = documentTypes[kind];
  // From "?a=1&scode=AB#top" this takes "AB"; without the parameter the code is "".
  const doc_share_code = /[?&]scode=([^&#]*)/.exec(link_url)?.[1] ?? "";
  // Compared with undefined because `word` has the number 0, which a plain truth test would miss.
  const document = { title, ...(doc_type !== undefined && { doc_share_code, creator_id: "", doc_type }) };
  return {
    contenttype: 13,
    "hx_richmessage_bb.LINK_MESSAGE": { link_url, title, "hx_richmessage_bb.NEW_GYDOC_MESSAGE": document },
  };
}

/** Nothing for an address that names no file of this machine. */
function pathOf(address: string): string | undefined {
  if (!/^file:\/\/\//i.test(address) || !URL.canParse(address)) return undefined;
  try {
    const path = decodeURIComponent(new URL(address).pathname);
    return /^\/[a-z]:\//i.test(path) ? path.slice(1) : path;
  } catch {
    return undefined; // written wrongly
  }
}

/** What was copied, as text, documents and pictures. The parsed page does nothing: it runs no script and loads no picture. */
export function readCopiedHtml({ html, isOfHalyx, files }: CopiedHtml, { kindOf, hasMarks }: Reading): ReadMessages {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const all = <Name extends keyof HTMLElementTagNameMap>(name: Name): ReadonlyArray<HTMLElementTagNameMap[Name]> => [
    ...body.querySelectorAll(name),
  ];
  // Their content would otherwise turn up in `textContent`.
  for (const hidden of body.querySelectorAll("script, style, template, noscript, title")) hidden.remove();

  const surround = (element: Element, mark: string): void => {
    element.prepend(mark);
    element.append(mark);
  };
  if (hasMarks) {
    for (const strong of all("strong")) surround(strong, "**");
    for (const code of all("code")) surround(code, "`");
  }
  for (const item of body.querySelectorAll("ul > li")) item.prepend("* ");
  for (const list of all("ol")) {
    let number = Number(list.getAttribute("start") ?? 1);
    for (const item of list.querySelectorAll(":scope > li")) {
      // An item's own `value` wins and the count goes on from there: with `start` 3 and a third
      // item of value 7, the items read 3, 4, 7, 8.
      number = Number(item.getAttribute("value") ?? number);
      item.prepend(`${number++}. `);
    }
  }
  // Runs after the bullets and numbers so that the indent lands in front of them. An item at the
  // third level lies within two nested lists and is indented twice, by eight blanks.
  for (const list of body.querySelectorAll("li > ul, li > ol"))
    for (const item of list.querySelectorAll("li")) item.prepend("    ");
  for (const paragraph of all("p")) {
    if (paragraph.classList.contains("pap-firstline-indent-2em")) paragraph.prepend("    ");
    if (paragraph.classList.contains("pap-firstline-indent-1em")) paragraph.prepend("  ");
    for (const span of paragraph.querySelectorAll<HTMLElement>("span[style]")) {
      const text = span.textContent.trim();
      if (span.getAttribute("style")?.split(";").includes("font-weight:700") && text) span.textContent = `**${text}**`;
    }
    // A paragraph that ends in a `br` gets its line break from the next step; a second one here
    // would leave an empty line. This check therefore has to come before the `br` elements are
    // replaced.
    if (!(paragraph.lastChild instanceof HTMLBRElement)) paragraph.append("\n");
  }
  for (const line of all("br")) line.replaceWith("\n");

  const messages: RichMessage[] = [];
  for (const link of all("a")) {
    const address = link.getAttribute("href");
    const document = address ? docLinkToMessage(address, link.textContent, kindOf) : undefined;
    if (document) messages.push(document);
    // A card takes its link out of the text. Any other link with an address is replaced by that
    // address, and its wording is dropped.
    link.replaceWith(document || !address ? "" : address);
  }

  // Read only now, when marks, breaks and links have been written into the tree.
  let text = body.textContent;
  const images = all("img");
  // Images without a local path, such as those from the web, drop out.
  let pictures = images.flatMap(({ attributes }) => pathOf(attributes.getNamedItem("src")?.value ?? "") ?? []);
  const copied = files.filter(isPictureName);
  if (isOfHalyx && copied.length >= images.length) {
    pictures = copied;
    // Copied files beyond the number of images are taken to stand for sticker marks in the text.
    // With five files and three images, the first two marks are removed, so those pictures don't
    // appear twice.
    for (let surplus = copied.length - images.length; surplus > 0; surplus--) text = text.replace(stickerMark, "");
  }
  if (text !== "") messages.push(textMessage(text));
  // Pages from elsewhere may name local paths too; these are never passed on.
  return { messages, pictures: isOfHalyx ? pictures : [] };
}
