import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import type { RichMessage, RichMessageItem } from "@/common/contract/boardRecords";
import { findEmoji } from "@/common/emoji";

/** What was copied of posts: for other programs, and for an editor of ours. */
export type CopiedPost = { readonly text: string; readonly html: string; readonly messages: readonly RichMessage[] };

/** What a picture or card stands for, for whoever copies or drags it. */
export const messageOf = (element: Element): readonly RichMessage[] => {
  const json = element.getAttribute("data-message");
  return json === null ? [] : [JSON.parse(json) as RichMessage];
};

/** Of all that is selected only what people have written: no names, times or buttons. `isText`: it lies within one text. */
export function copySelected(selected: DocumentFragment, isText: boolean): CopiedPost {
  const texts = isText ? [selected] : [...selected.querySelectorAll(".nb_postContent")];
  const attached = [...selected.querySelectorAll("[data-message]")];
  const items = texts.flatMap((text, at) => [...(at > 0 ? [textItem("\n")] : []), ...readItems(text)]);

  const copy = document.createElement("div");
  for (const [at, text] of texts.entries()) copy.append(at > 0 ? "\n" : "", ...text.cloneNode(true).childNodes);
  for (const element of copy.querySelectorAll("*")) clean(element);
  const seen = copy.cloneNode(true) as Element;
  for (const entry of seen.querySelectorAll("li")) entry.prepend(markOf(entry));
  const text = seen.textContent ?? "";
  for (const entry of copy.querySelectorAll("li[data-mark]:not([value])")) drawAsLine(entry);
  for (const picture of attached) {
    if (!picture.matches("img")) continue;
    const own = picture.cloneNode() as Element;
    clean(own);
    copy.append(own);
  }
  const written = items.length > 0 ? [{ "hx_richmessage_bb.RICH_MESSAGE": { messages: items } }] : [];
  return { text, html: copy.innerHTML, messages: [...written, ...attached.flatMap(messageOf)] };
}

/** The card of a document or a shared file. Others get its address. */
export function copyCard(card: HTMLElement): CopiedPost {
  const { url = "" } = card.dataset;
  const link = document.createElement("a");
  link.href = url;
  link.textContent = card.querySelector(".nb_postFile_title")?.textContent || url;
  const attached = messageOf(card);
  const address = { "hx_richmessage_bb.RICH_MESSAGE": { messages: [textItem(url)] } };
  return { text: url, html: link.outerHTML, messages: attached.length > 0 ? attached : [address] };
}

const textItem = (content: string): RichMessageItem => ({ content_type: 0, text_msg: { content } });

const kept = new Set(["href", "src", "alt", "start", "value", "data-mark"]);
/** Others know neither our classes nor the pictures of our pages. */
function clean(element: Element): void {
  const alt = element.getAttribute("alt") ?? "";
  if (findEmoji(alt)) return element.replaceWith(alt);
  for (const name of element.getAttributeNames()) if (!kept.has(name)) element.removeAttribute(name);
  const source = element.getAttribute("src");
  if (source) element.setAttribute("src", source.replace(/^\/~\/[^/]+/, REQUEST_ORIGIN));
}

const marks: Readonly<Record<string, string>> = { STRONG: "**", EM: "*", CODE: "`" };
const blocks = /^(?:P|BLOCKQUOTE|UL|OL|LI|PRE|TABLE|TR|H[1-6]|DIV)$/;

/** The source of a text, as its writer would have typed it. */
function readItems(text: Node): readonly RichMessageItem[] {
  const items: RichMessageItem[] = [];
  let typed = "";
  const add = (item: RichMessageItem): void => {
    if (typed) items.push(textItem(typed));
    typed = "";
    items.push(item);
  };
  const isLineBegun = (): boolean => (typed ? !typed.endsWith("\n") : items.length > 0);

  const read = (node: Node): void => {
    if (!(node instanceof Element)) {
      typed += node.nodeType === Node.TEXT_NODE ? node.textContent : "";
      return;
    }
    const alt = node.getAttribute("alt") ?? "";
    const name = (node.textContent ?? "").slice(1); // behind "@" or "#"
    if (findEmoji(alt)) add({ content_type: 3, text_msg: { content: alt } });
    else if (node.getAttribute("tagtype") === "3")
      add({ content_type: 5, at_msg: { uin: node.getAttribute("vid") ?? "", name } });
    else if (node.getAttribute("tagtype") === "4") add(boardItem(node.getAttribute("blackid") ?? "", name));
    else if (!node.matches(".nb_postContent_edited, .nb_botButtons")) readElement(node);
  };
  const readElement = (node: Element): void => {
    if (blocks.test(node.tagName) && node.previousSibling && isLineBegun()) typed += "\n";
    if (node.tagName === "BLOCKQUOTE") typed += "> ";
    if (node.tagName === "LI") typed += markOf(node) || "- ";
    const mark = marks[node.tagName] ?? "";
    typed += mark;
    for (const child of node.childNodes) read(child);
    typed += mark;
  };
  for (const child of text.childNodes) read(child);
  if (typed) items.push(textItem(typed));
  return items;
}

/** Others know only dots and numbers before entries, and would put a dot before "- 300". */
function drawAsLine(entry: Element): void {
  const { parentElement: list } = entry;
  const line = document.createElement("div");
  const { firstChild: begin } = entry;
  (begin instanceof HTMLParagraphElement ? begin : entry).prepend(markOf(entry));
  line.append(...entry.childNodes);
  entry.replaceWith(line);
  if (list?.tagName === "UL" && !list.querySelector(":scope > li")) list.replaceWith(...list.childNodes);
}

/** What stands before an entry, but for a dot. Those of posts keep it also without their list, when only some of them are selected. */
function markOf(entry: Element): string {
  const { parentElement: list } = entry;
  const mark = entry.getAttribute("data-mark");
  if (mark !== null) return `${mark} `;
  if (list?.tagName !== "OL") return "";
  return `${Number(list.getAttribute("start") ?? 1) + [...list.children].indexOf(entry)}. `;
}

const boardItem = (black_id: string, theme: string): RichMessageItem => ({
  content_type: 73,
  link_msg: {
    title: theme,
    link_url: `${REQUEST_ORIGIN}/board/channel?k=${black_id}`,
    "hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE": { black_id, creator: "", theme },
  },
});
