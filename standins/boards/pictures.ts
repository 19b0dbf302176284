/*
 * Takes in pictures for posts and gives them out again. Uploading has two steps: the endpoint
 * records the announced picture with its sender and returns an address, a key and the new id, and
 * the bytes reach the storage separately. For a download the session's member is found first, then
 * the right to see the picture is checked, then the bytes are read and their type is told from how
 * they begin.
 */
import { boardPaths } from "@/common/wire/boards";
import type { Member } from "../company/company";
import { storeIdOf } from "../company/entryFacts";
import { Refusal } from "../company/refusal";
import { memberEndpoint, type Endpoints } from "../drive/endpoint";
import { notUnderstood } from "../drive/form";
import type { Page } from "../drive/pages";
import type { Cookies } from "../drive/readCookies";
import type { Content } from "../storage/content";
import { worldOf, type World } from "../world";
import { picturesIn } from "./content";
import { postOf, readableBoard, vidOf } from "./rights";

/**
 * 10 * 1024 ** 2 is 10485760 bytes; the same bound holds for the announced size and for reading.
 */
const mostBytes = 10 * 1024 ** 2;

/** Where a client sends a picture to, before it is part of a post. */
export const pictureEndpoints = ({ company, storage }: World): Endpoints => ({
  [boardPaths.uploadPic]: memberEndpoint(
    { name: "text", size: "number", sha: "text", md5: "text" },
    async ({ size = 0, sha = "", md5 = "" }, member) => {
      if (size <= 0 || size > mostBytes) throw new Refusal(notUnderstood, "a picture has 1 byte to 10 MB");
      const content = { storeId: storeIdOf(company.newId()), sizeBytes: size, storedBytes: size, md5, sha, key: "" };
      // Recorded before any bytes are there. The sender's id kept here is what later lets isShown
      // pass them without a post.
      company.uploads.add({ content, by: member.vid });
      return { dns: await storage.address(), key: storage.uploadKey(content), file_id: content.storeId };
    },
  ),
});

export type Outcome = Page | { readonly status: number; readonly refusal: string };

const signatures: ReadonlyArray<readonly [hex: string, type: string]> = [
  ["89504e47", "image/png"],
  ["ffd8ff", "image/jpeg"],
  ["47494638", "image/gif"],
];

/** The picture of a post, for whoever may read it; nothing at any other address. */
export async function givePicture(world: World, { pathname, searchParams }: URL, cookies: Cookies): Promise<Outcome | undefined> {
  // Undefined says that the address is not for pictures, unlike a refusal, which is an answer in
  // itself.
  if (pathname !== boardPaths.downloadPic) return undefined;
  const member = world.sessions.find(cookies)?.member;
  const home = member && worldOf(world, member.vid);
  const id = searchParams.get("file_id") ?? "";
  // Rights come before the lookup, so an unknown id that no readable post names gets the same 403
  // as a hidden picture.
  if (!home || !isShown(home, member, id, searchParams)) return { status: 403, refusal: "not for this member" };
  return showPicture(home, home.company.uploads.find(id)?.content);
}

export async function showPicture({ storage }: World, content: Content | undefined): Promise<Outcome> {
  if (!content) return { status: 404, refusal: "no such picture" };
  // A failed read ends as a 404 too, as happens when the record exists but the bytes are still
  // missing.
  const bytes = await storage.read(content, mostBytes).catch(() => undefined);
  if (!bytes) return { status: 404, refusal: "the picture has not arrived" };
  // Compares the first four bytes as hex: ff d8 ff e0 becomes ffd8ffe0, which starts with ffd8ff,
  // so image/jpeg. Anything unlisted goes out as plain bytes, and nosniff keeps the browser from
  // guessing a type.
  const type = signatures.find(([hex]) => bytes.toString("hex", 0, 4).startsWith(hex))?.[1] ?? "application/octet-stream";
  return { contentType: type, content: bytes, headers: { "x-content-type-options": "nosniff" } };
}

/** In a post that the member may read. Whoever has sent it sees it before. */
function isShown(world: World, member: Member, id: string, query: URLSearchParams): boolean {
  if (world.company.uploads.find(id)?.by === member.vid) return true;
  try {
    const board = readableBoard(world, query.get("blackboard_id") ?? "", vidOf(member));
    // The query only names a place. The picture has to occur in the stored post or reply there, or
    // in the post that it quotes.
    const { content, copied } = postOf(board, query.get("postid") ?? "", query.get("replyid") ?? "");
    return [content, ...(copied ? [copied.cc_quote_post.content_json] : [])].some((one) => picturesIn(one).includes(id));
  } catch (error) {
    // No such board, post or reply, or no right to read it, means not shown; any other error is a
    // real failure and goes on up.
    if (error instanceof Refusal) return false;
    throw error;
  }
}
