/*
 * Writes a fixed run of sample posts, using boards, members and entries that the world already
 * has. Pictures are stored first, because a message carries only the id of its file. The posts
 * follow one another on the same board, and the last of them is then answered, so the order of the
 * calls decides which post gets the reply. What can't be found, such as a document or a post to
 * copy, is left out.
 */
import type { PostContent, RichMessage } from "@/common/contract/boardRecords";
import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { drawPicture, photoBytes } from "../company/addSampleFiles";
import { storeIdOf } from "../company/entryFacts";
import { documentUrlOf, shareUrlOf } from "../drive/records";
import type { World } from "../world";
import type { Board } from "./Boards";
import { textContent, writeText } from "./content";
import { describeBoard } from "./describe";
import { boardNames } from "./words";
import { addPost, noteConcerns, quotePost } from "./writePosts";

/**
 * The size of the drawn picture, and the one stated in the message of each stored picture.
 */
const [width, height] = [1200, 800];

/** Posts that need what lies elsewhere: pictures, files and documents, other boards. They are the latest of the first board. */
export async function addSamplePosts(world: World): Promise<void> {
  const { boards, company } = world;
  const board = boards.all.find(({ name }) => name === boardNames.company[0]);
  // Boards are listed in the order in which they were added, so this is the oldest one.
  const [other] = boards.all;
  if (!board || !other) return;
  // Boards keep member ids as text, while the company looks members up by bigint.
  const [first = "", second = ""] = company.members.slice(0, 2).map(({ vid }) => String(vid));
  const write = (creator: string, content: PostContent, more: Partial<Parameters<typeof addPost>[2]> = {}) =>
    noteConcerns(world, board, addPost(world, board.posts, { creator, content, ...more }));

  const photo = await storePicture(world, photoBytes(), "山谷.jpg");
  const drawn = await storePicture(world, drawPicture(width, height), "草图.png");
  write(second, { messages: [writeText("上周末的照片"), photo] });
  // The same message may stand twice in a post; both point to one stored file.
  write(first, { messages: [writeText("三个方案，选哪个？"), photo, drawn, photo] });
  for (const content of describeShared(world)) write(second, content);
  write(first, textContent("请看 ", linkTo(other), " 里的通知。"));
  write(second, textContent({ content_type: 5, at_msg: { uin: "0", name: "" } }, " 周五之前请更新各自的进度。"));
  // The oldest board may have no posts yet; then there is no copy.
  const [copied] = other.posts;
  if (copied)
    write(first, textContent("转给大家"), {
      copied: { cc_quote_post: quotePost(other, copied, first), blackboard_info: describeBoard(world, other, first) },
    });
  // Whatever stands last on the board by now gets the answer: the copy, if one was written.
  const asked = board.posts.at(-1);
  if (!asked) return;
  // The same answer is written twice, as a reply below the post and as a post on the board that
  // names the first in `quotes`. Only the reply is passed to noteConcerns.
  const answer = { creator: second, content: textContent("我的已经更新了。") };
  noteConcerns(world, board, asked, addPost(world, asked.replies, answer));
  addPost(world, board.posts, { ...answer, quotes: asked.id });
}

/**
 * The bytes go into the storage first, since file_id is the id that it gives back; the upload is
 * then noted with the company.
 */
async function storePicture({ company, storage }: World, bytes: Uint8Array, file_name: string): Promise<RichMessage> {
  const content = await storage.put(storeIdOf(company.newId()), bytes, "aes-128-cbc");
  company.uploads.add({ content, by: 0n });
  return { contenttype: 19, "hx_richmessage_bb.FILE_MESSAGE": { file_id: content.storeId, file_name, width, height } };
}

const linkTo = ({ id, name, creator }: Board) => ({
  content_type: 73 as const,
  link_msg: {
    title: name,
    link_url: `${REQUEST_ORIGIN}/board/channel?k=${id}`,
    "hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE": { black_id: id, creator, theme: name },
  },
});

/** A document's card, and the link to a file. */
function describeShared(world: World): PostContent[] {
  const { company } = world;
  const [reader] = company.members;
  // The first entry of a kind that the first member may see. A company without members yields
  // none.
  const find = (kind: number) =>
    company.findEntries((entry) => entry.facts.kind === kind).find((entry) => reader && company.sees(reader, entry));
  const [document, file] = [find(EntryType.kEntryWordV2), find(EntryType.kEntryFile)];
  const card = document && {
    contenttype: 13,
    "hx_richmessage_bb.LINK_MESSAGE": {
      link_url: documentUrlOf({ ...world, origin: REQUEST_ORIGIN }, document),
      title: document.facts.name,
      "hx_richmessage_bb.NEW_GYDOC_MESSAGE": {
        title: document.facts.name,
        doc_share_code: company.shareCodeOf(document),
        creator_id: String(document.facts.creator),
        doc_type: document.facts.kind,
      },
    },
  };
  // The result holds no, one or two posts, the document's before the file's.
  return [
    ...(card ? [{ messages: [writeText("纪要在这里"), card] }] : []),
    ...(file ? [textContent(`安装包：${shareUrlOf(world, file)}`)] : []),
  ];
}
