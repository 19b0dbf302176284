import { computed, inject, shallowRef, type InjectionKey } from "vue";
import type { RouteLocationNormalized, RouteLocationRaw, Router } from "vue-router";
import { Events } from "@/common/events";
import type { FolderTarget } from "@/common/contract/uiFileItem";
import type { Directory, EnterOptions } from "@/renderer/files/folder/FolderView";

/** A page that was on view. The folders of a space are entries of their own, though its route stays the same. */
type HistoryEntry = Readonly<Pick<RouteLocationNormalized, "name" | "path" | "hash" | "query" | "params">>;

const longest = 100;

const queryText = ({ query }: HistoryEntry, name: string): string => String(query[name] ?? "");
const spaceOf = ({ params }: HistoryEntry): string => String(params["id"] ?? "");
const folderOf = (entry: HistoryEntry): string => queryText(entry, "folderid") || spaceOf(entry);
const isFolder = ({ name }: HistoryEntry): boolean => name === "all";

const isSame = (one: HistoryEntry, other: HistoryEntry): boolean =>
  isFolder(one) && isFolder(other)
    ? spaceOf(one) === spaceOf(other) && folderOf(one) === folderOf(other)
    : one.path === other.path && JSON.stringify(one.query) === JSON.stringify(other.query);

const isPage = (entry: HistoryEntry): boolean =>
  spaceOf(entry) !== "" && (entry.name !== "search" || queryText(entry, "keyword") !== "");

/** The window's own way back and forward: over pages, and over the folders within a space, which need no new route. */
export class GlobalHistory extends Events<{ innerSpaceRouterChange: (folder: FolderTarget) => void }> {
  private readonly stack = shallowRef<readonly HistoryEntry[]>([]);
  private readonly currentIdx = shallowRef(-1);

  readonly isCanBack = computed(() => this.currentIdx.value > 0);
  readonly isCanNext = computed(() => this.currentIdx.value < this.stack.value.length - 1);

  constructor(private readonly router: Router) {
    super();
    // What `go` itself has led to is the current entry by now, and a second one is never made of it.
    router.afterEach((to, _from, failure) => {
      if (!failure) this.push(to);
    });
  }

  /** What comes after the current page is given up, unless this is the next one anyway. */
  push({ name, path, hash, query, params }: HistoryEntry): void {
    const entry = { name, path, hash, query, params };
    const current = this.stack.value[this.currentIdx.value];
    if (!isPage(entry) || (current && isSame(current, entry))) return;
    const next = this.stack.value[this.currentIdx.value + 1];
    if (!next || !isSame(next, entry))
      this.stack.value = [...this.stack.value.slice(0, this.currentIdx.value + 1), entry].slice(-longest);
    this.currentIdx.value = Math.min(this.currentIdx.value + 1, this.stack.value.length - 1);
  }

  /** The member has gone from one folder to another. The top of a space has its entry from the route, unless somebody went up to it. */
  enterFolder({ id, topId }: Directory, { isPushNewState, isReplaceState, isFromBreadcrumb }: EnterOptions): void {
    const entry = this.folderEntry(topId, id);
    if (isReplaceState) this.stack.value = this.stack.value.with(this.currentIdx.value, entry);
    else if (isPushNewState && (id !== topId || isFromBreadcrumb)) this.push(entry);
  }

  back(): void {
    this.go(-1);
  }

  next(): void {
    this.go(1);
  }

  go(steps: number): void {
    const from = this.stack.value[this.currentIdx.value];
    const target = this.stack.value[this.currentIdx.value + steps];
    if (!from || !target) return;
    this.currentIdx.value += steps;
    if (isFolder(from) && isFolder(target) && spaceOf(from) === spaceOf(target))
      this.emit("innerSpaceRouterChange", { topId: spaceOf(target), folderid: folderOf(target) });
    else void this.router.push({ path: target.path, query: target.query, hash: target.hash });
  }

  /** It is gone: nothing leads there any more. Where it is on view, the top of its space takes its place. */
  forgetFolder({ id, topId }: Directory): void {
    const gone = this.folderEntry(topId, id);
    const kept: HistoryEntry[] = [];
    let current = -1;
    this.stack.value.forEach((entry, at) => {
      const isCurrent = at === this.currentIdx.value;
      const left = !isSame(entry, gone) ? entry : isCurrent ? this.folderEntry(topId, topId) : undefined;
      const last = kept.at(-1);
      if (left && !(last && isSame(last, left))) kept.push(left);
      if (isCurrent) current = kept.length - 1;
    });
    this.stack.value = kept;
    this.currentIdx.value = current;
  }

  /** Where the member was before they began to search. */
  findPlaceBeforeSearch(): { readonly roomId: string; readonly folderId: string } {
    const entry = this.findEntryBeforeSearch();
    return { roomId: entry ? spaceOf(entry) : "", folderId: entry ? queryText(entry, "folderid") : "" };
  }

  /** The way back there. The present route may name only the space of the folder that was on view. */
  findRouteBeforeSearch(): RouteLocationRaw | undefined {
    const { path, query } = this.findEntryBeforeSearch() ?? {};
    return path && { path, query };
  }

  private findEntryBeforeSearch(): HistoryEntry | undefined {
    return this.stack.value.slice(0, this.currentIdx.value + 1).findLast(({ name }) => name !== "search");
  }

  private folderEntry(spaceId: string, folderId: string): HistoryEntry {
    const query = folderId === spaceId ? {} : { folderid: folderId };
    return { ...this.router.resolve({ name: "all", params: { corpid: "1", id: spaceId }, query }), name: "all" };
  }
}

export const historyKey: InjectionKey<GlobalHistory> = Symbol("history");

export function useHistory(): GlobalHistory {
  const history = inject(historyKey);
  if (!history) throw new Error("only the main window keeps a history");
  return history;
}
