import type { SharedLink } from "@/common/contract/boardRecords";
import { boardPaths, tasklistPath } from "@/common/wire/boards";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import type { Member } from "../company/company";
import { memberEndpoint, type Endpoints } from "../drive/endpoint";
import { escapeMarkup, type Page } from "../drive/pages";
import { describeThumbnail } from "../drive/thumbnails";
import type { World } from "../world";

/** What stands behind the addresses in posts: shared files, folders, documents and spaces. */
export const linkEndpoints = (world: World): Endpoints => ({
  [boardPaths.batchGetShareUrlInfo]: memberEndpoint({ share_urls: "list" }, ({ share_urls }, member) => ({
    share_url_infos: share_urls.map((address) => describeLink(world, member, address)),
  })),
});

const objectTypes = { file: 1, space: 2, folder: 4 } as const;

function describeLink(world: World, member: Member, share_url: string): SharedLink {
  const { company } = world;
  // The URL constructor throws on text that is no address, which would end the whole batch; empty
  // parameters let such an entry run through the same lookups as the others.
  const query = URL.canParse(share_url) ? new URL(share_url).searchParams : new URLSearchParams();
  const code = query.get("k") ?? query.get("scode") ?? "";
  const id = query.get("form_id") ?? query.get("docid") ?? "";
  // The code goes first. The id counts only when the code finds no entry, and of several holders
  // the first one is described.
  const entry = company.entryOfCode(code) ?? company.everyHolderOf(id)[0];
  if (!entry) {
    // Only what spacesOf gives for this member is searched, so the code of some other space ends
    // like an unknown one: no name, no creator and has_permission false.
    const space = code === "" ? undefined : company.spacesOf(member).find((one) => company.codeOf(one.id) === code);
    const found = { name: space?.name ?? "", creater_vid: String(space?.creator ?? "") };
    return { share_url, ...found, obj_type: objectTypes.space, has_permission: space !== undefined, is_deleted: false };
  }
  const { facts, isFolder } = entry;
  const { thumb } = describeThumbnail(world, entry) as { readonly thumb: string };
  return {
    share_url,
    name: facts.name,
    creater_vid: String(facts.creator),
    ...(facts.docId ? { doc_type: facts.kind } : { obj_type: isFolder ? objectTypes.folder : objectTypes.file }),
    has_permission: company.rightOn(entry, member) !== AuthType.kNoAuth,
    is_deleted: entry.deletion !== undefined,
    thumb,
  };
}

/** What a browser's address stands for in the program. */
function findCommand({ pathname, searchParams: query }: URL): string | undefined {
  // Empty and null fields are left out. With k=a1 and post=7, /board/post gives
  // locationblackboard?type=2&blackboardId=a1&postId=7; without post, the postId part is missing
  // altogether.
  const write = (command: string, fields: Readonly<Record<string, string | null>>): string => {
    const given = Object.entries(fields).flatMap(([name, value]) => (value ? [`${name}=${encodeURIComponent(value)}`] : []));
    return `chalkra://public.action/${command}?${given.join("&")}`;
  };
  const openBoard = (type: number, postId: string | null = null): string =>
    write("locationblackboard", { type: String(type), blackboardId: query.get("k"), postId });
  switch (pathname) {
    case "/board/channel":
      return openBoard(1);
    case "/board/post":
      return openBoard(2, query.get("post"));
    case "/board/activity":
      return openBoard(4);
    case "/board/create":
      return openBoard(6);
    case "/board/browse":
      return openBoard(7);
    case tasklistPath:
      return write("opentasklist", {
        type: query.has("taskId") ? "2" : "1",
        blackId: query.get("id"),
        listId: query.get("listId"),
        taskId: query.get("taskId"),
      });
    default:
      return undefined;
  }
}

/** A browser that follows a link to a board is led on into the program. */
export function leadIntoProgram(address: URL): Page | undefined {
  const command = findCommand(address);
  if (command === undefined) return undefined;
  // The command holds & between its fields and lands in two attribute values, so it is escaped
  // once here for both.
  const target = escapeMarkup(command);
  return {
    contentType: "text/html; charset=utf-8",
    content:
      `<!doctype html><meta charset="utf-8"><meta http-equiv="refresh" content="0;url=${target}">` +
      `<title>dez</title><a href="${target}">在客户端中打开</a>`,
  };
}
