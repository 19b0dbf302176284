/*
 * Puts an announcement into each of the first three shared spaces of the company's first member.
 * Small helpers build a tree of elements, and `announcementText` wraps it as JSON within JSON,
 * with the plain words beside it. The first announcement is an ordinary one, while the other two
 * hold content that a client must get through without running it or failing on it.
 */
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { writeAnnouncement } from "./announcements";
import { isShared, type Company } from "./company";
import type { Member } from "./directory";
import type { Space } from "./space";

type Element = { readonly type: string; readonly attrs?: object; readonly text?: string; readonly content?: readonly Element[] };

/**
 * Without `marks` the key is left out altogether, since spreading `undefined` adds nothing.
 */
const text = (words: string, marks?: readonly object[]): Element => ({ type: "text", text: words, ...(marks && { marks }) });
const line = (...content: readonly Element[]): Element => ({ type: "paragraph", content });
const mention = ({ vid, name }: Member): Element => ({ type: "mention", attrs: { uin: String(vid), character: name } });
const task = (checked: boolean, ...content: readonly Element[]): Element => ({
  type: "taskItem",
  attrs: { checked },
  content: [line(...content)],
});

/** As clients write them. `words` is what those see who know nothing of the document. */
export const announcementText = (words: string, content: readonly Element[] = [line(text(words))]): string =>
  JSON.stringify({
    text: `${words}\n\u000F\u0003`,
    attribs: `*0+${words.length + 3}`,
    numToAttrib: [["document", JSON.stringify({ type: "doc", content })]],
    summary: words,
  });

function fileIn(space: Space): readonly Element[] {
  // Deleted entries remain in `entries`, so they have to be skipped here.
  const file = [...space.entries.values()].find(({ facts, deletion }) => facts.kind === EntryType.kEntryFile && !deletion);
  // An empty list rather than nothing, so that the caller can spread it and the task simply ends
  // after its words.
  if (!file) return [];
  const { name } = file.facts;
  const place = { fileId: file.id, spaceId: space.id, folderId: file.place.id, fileUrl: "" };
  // The extension is what follows the last dot: "plan.v2.xlsx" gives "xlsx".
  const attrs = { ...place, fileName: name, fileType: "Nimbra", fileExt: name.split(".").at(-1) ?? "" };
  return [{ type: "fileField", attrs }];
}

/** Somebody means no good: markup, addresses that run something, pictures of strange servers. */
const hostile = announcementText(`<img src=x onerror="window.isHurt=1"> <script>window.isHurt=1</script>`, [
  line(
    text(`<img src=x onerror="window.isHurt=1">`),
    text("点这里", [{ type: "link", attrs: { href: "javascript:window.isHurt=1" } }]),
  ),
  { type: "image", attrs: { src: "https://strange.test/seen.png" } },
]);
/**
 * A single cell that claims three million columns: whoever lays out the table by this number has
 * to limit it.
 */
const cell = { type: "tableCell", attrs: { colspan: 3_000_000 }, content: [line(text("宽"))] };
/** No client has ever written such. */
const unreadable = announcementText("只有文字", [
  { type: "applet" },
  { type: "table", content: [{ type: "tableRow", content: [cell] }] },
]);

/** In the spaces that people who try the program see first. */
export function growAnnouncements(company: Company): void {
  // The company needs at least three members; the third one writes all the announcements.
  const [reader, other, writer] = company.members as [Member, Member, Member];
  const [first, second, third] = company.spacesOf(reader).filter(isShared);
  // With fewer than three shared spaces none is written, not even in those that exist.
  if (!first || !second || !third) return;
  const title = "试产周安排（6月22日至26日）";
  writeAnnouncement(
    first,
    writer,
    announcementText(title, [
      { type: "heading", attrs: { level: 2 }, content: [text(title)] },
      line(text("本周只做两件事：密封圈验证和治具返修。其余改动一律放到 "), mention(other), text(" 的清单里，下周再排。")),
      {
        type: "taskList",
        content: [
          task(true, text("周二前把样机刷到 2.8.1，步骤见 "), ...fileIn(first)),
          task(false, text("周四 16:00 前填完自己的部分")),
          task(false, text("周五 10:00 例会："), mention(reader), text(" 讲结论")),
        ],
      },
    ]),
  );
  writeAnnouncement(second, writer, hostile);
  writeAnnouncement(third, writer, unreadable);
}
