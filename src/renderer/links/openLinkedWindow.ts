import type { PageWindowOptions } from "@/common/contract/shellModules";
import type { LinkQuery } from "@/renderer/links/parseCustomUrl";
import type { Platform } from "@/renderer/platform/platform";

/** Others of our pages act on what they are opened with, or at once. */
const openPages: ReadonlySet<string> = new Set(["about", "contact", "feedback", "notifyCenter", "recycle", "unpack", "update"]);
const usualSize = { height: 600, width: 835, minHeight: 580, minWidth: 600 };

/** What a link may say about the window that it opens. */
function readOptions({ id, folderid, tab, ...query }: LinkQuery): PageWindowOptions {
  const sizes = Object.keys(usualSize)
    .map((name) => [name, Number(query[name])] as const)
    .filter(([, size]) => size > 0 && Number.isFinite(size));
  const texts = Object.entries({ id, folderid, tab }).filter(([, text]) => text !== undefined);
  return Object.fromEntries([...sizes, ...texts]);
}

/** `page` is the name of one of our pages, for the command "other". */
export async function openLinkedWindow(Logic: Platform["Logic"], win: string, page = "", query: LinkQuery): Promise<void> {
  if (win === "lettrio") await Logic.showLettrioMainWindow();
  else if (win === "lettrioTmlStore") await Logic.openLettrioTmlStore({ query: { focusTab: query.tab } });
  else if (win === "recycle") await Logic.openRecycleWindow(readOptions(query));
  else if (win === "other" && openPages.has(page))
    await Logic.openWindow(`${page}.html`, { ...usualSize, ...readOptions(query) });
  else throw new Error(`links open no window "${win}" "${page}"`);
}
