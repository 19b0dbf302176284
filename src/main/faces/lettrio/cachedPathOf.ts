import { createHash } from "node:crypto";
import { join, sep } from "node:path";
import { documentImages } from "@/common/packageFacts";
import { documentsPath } from "@/common/wire/documents";

/** Below it lie the pages of documents without their text. They are the same for every document of a kind. */
export const templateFolder = "template";

/**
 * Where the answer to an address is kept, below the cache's folder; nothing when it isn't. Servers never share a place: what one gives
 * runs with the rights of its own pages. Pictures, which may need a right, belong to the `member`.
 */
export function cachedPathOf(address: string, member?: string): string | undefined {
  if (!/^https?:\/\//i.test(address)) return undefined;
  const { protocol, host, hostname, pathname, search, searchParams } = new URL(address);
  const server = encodeURIComponent(protocol === "https:" ? host : `${protocol}${host}`);
  const ofMember = (...places: readonly string[]) => member && join("members", encodeURIComponent(member), ...places);
  const path = pathname.startsWith(`${documentsPath}/`) ? pathname.slice(documentsPath.length) : "";
  /** Where an address says it twice, only the server knows what it answers with. */
  const valueOf = (wanted: string): string => {
    const [value, other] = [...searchParams].filter(([name]) => name.toLowerCase() === wanted);
    return value && !other ? value[1] : "";
  };

  if (path.startsWith("/static/")) return below(join("static", server), path);
  if (/\bnimbraCache=true/.test(search) && !search.includes("nocache=true"))
    return below(ofMember("localCache"), `${createHash("md5").update(address).digest("hex")}.data`);
  const [, kind] = /^\/scrivo\/(word|excel)$/.exec(path) ?? [];
  const template = kind ? `${kind}_desktop` : path === "/read_template" && valueOf("tpl_name");
  if (template) return below(join(templateFolder, server), `${template}.html`);
  if (path === "/scrivo/getres") return below(ofMember(server, "getres"), valueOf("file"));
  if (hostname.endsWith(`.${documentImages}`)) return below(ofMember(server), pathname);
  return undefined;
}

/** The path may come from a page, which could else name any file of this machine. */
function below(folder: string | undefined, path: string): string | undefined {
  if (folder === undefined) return undefined;
  const joined = join(folder, path);
  return joined.startsWith(folder + sep) && !joined.endsWith(sep) && !joined.includes("\0") ? joined : undefined;
}
