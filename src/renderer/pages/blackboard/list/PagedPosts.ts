import { shallowReactive } from "vue";
import type { BlackboardPost } from "@/common/contract/boardRecords";
import type { PostPage } from "@/common/contract/boardServices";
import { PostKind } from "@/common/contract/boardRecords";

export type PageRequest = {
  /** 0 newer, 1 older. */
  readonly direction: 0 | 1;
  /** "0": from the end. */
  readonly lastid: string;
  /** 1: the page around that place. */
  readonly getnearlast?: 1;
};
type Fetch = (request: PageRequest) => Promise<PostPage | undefined>;

/** More than fill any window. What is cut off at one end is read again when somebody scrolls there. */
const mostPosts = 200;

/** The entry itself, or those that were folded away in its place. */
export const postsIn = (entry: BlackboardPost): readonly BlackboardPost[] =>
  entry.contenttype === PostKind.foldGroup ? (entry.fold_posts?.list ?? []) : [entry];

/** Folded posts that follow one another are one entry. */
function groupFolded(posts: readonly BlackboardPost[]): readonly BlackboardPost[] {
  const entries: BlackboardPost[] = [];
  for (const post of posts) {
    const last = entries.at(-1);
    const group = last?.contenttype === PostKind.foldGroup ? (last.fold_posts?.list ?? []) : [];
    if (post.attri !== 1) entries.push(post);
    else {
      if (group.length > 0) entries.pop();
      const list = [...group, post];
      entries.push({ ...list[0]!, contenttype: PostKind.foldGroup, content_json: { messages: [] }, fold_posts: { list } });
    }
  }
  return entries;
}

export const firstFloor = (entry: BlackboardPost): number => postsIn(entry)[0]?.floor ?? entry.floor;
const lastFloor = (entry: BlackboardPost): number => postsIn(entry).at(-1)?.floor ?? entry.floor;

/** The part of a long list of posts that is on view: it grows at both ends as somebody scrolls. */
export class PagedPosts {
  readonly state = shallowReactive({
    list: [] as readonly BlackboardPost[],
    isLoading: true,
    isendTop: false,
    isendBottom: false,
  });
  private load = 0;
  private isPaging = false;
  private newerWanted = false;
  private lastid = "0";
  private forwardid = "0";

  constructor(private readonly fetch: Fetch) {}

  /** `false` when something else has been wanted meanwhile: then nothing has changed. */
  async showLatest(): Promise<boolean> {
    return this.replace({ direction: 0, lastid: "0" }, true);
  }

  async showAround(floor: number): Promise<boolean> {
    return this.replace({ direction: 0, lastid: String(floor), getnearlast: 1 }, false);
  }

  async loadOlder(): Promise<void> {
    if (this.state.isendTop) return;
    await this.page({ direction: 1, lastid: this.forwardid }, ({ postlist, forwardid, isend }) => {
      const { list } = this.state;
      const first = list[0] ? firstFloor(list[0]) : Infinity;
      const joined = [...(postlist?.list ?? []).filter((entry) => lastFloor(entry) < first), ...list];
      const kept = joined.slice(0, mostPosts);
      this.forwardid = forwardid;
      if (kept.length < joined.length) {
        this.lastid = String(lastFloor(kept.at(-1)!));
        this.state.isendBottom = false;
      }
      Object.assign(this.state, { list: kept, isendTop: isend === 1 });
    });
  }

  /** Also when the end was reached before: there are new ones. */
  async loadNewer(): Promise<void> {
    this.state.isendBottom = false;
    if (this.isPaging || this.state.isLoading) {
      this.newerWanted = true;
      return;
    }
    await this.page({ direction: 0, lastid: this.lastid }, ({ postlist, lastid, isend }) => {
      const { list } = this.state;
      const last = list.length > 0 ? lastFloor(list.at(-1)!) : 0;
      const joined = [...list, ...(postlist?.list ?? []).filter((entry) => firstFloor(entry) > last)];
      const kept = joined.slice(-mostPosts);
      this.lastid = lastid;
      if (kept.length < joined.length) {
        this.forwardid = String(firstFloor(kept[0]!));
        this.state.isendTop = false;
      }
      Object.assign(this.state, { list: kept, isendBottom: isend === 1 });
    });
  }

  /** There are newer posts, which nobody has asked to see yet. */
  openEnd(): void {
    this.state.isendBottom = false;
    this.newerWanted ||= this.state.isLoading; // the answer may have been made before them
  }

  /** Replaces posts by newer ones, also those that were folded away. */
  change(update: (post: BlackboardPost) => BlackboardPost): void {
    this.state.list = groupFolded(this.state.list.flatMap(postsIn).map(update));
  }

  private async replace(request: PageRequest, isLatest: boolean): Promise<boolean> {
    const load = ++this.load;
    this.newerWanted = false;
    this.isPaging = false;
    this.state.isLoading = true;
    try {
      const page = await this.fetch(request);
      if (load !== this.load || !page) return false;
      const { postlist, lastid, forwardid, isend } = page;
      Object.assign(this, { lastid, forwardid });
      Object.assign(this.state, { list: postlist?.list ?? [], isendTop: false, isendBottom: isLatest || isend === 1 });
      return true;
    } finally {
      if (load === this.load) {
        this.state.isLoading = false;
        this.loadMissed();
      }
    }
  }

  private async page(request: PageRequest, take: (page: PostPage) => void): Promise<void> {
    if (this.isPaging || this.state.isLoading) return;
    const { load } = this;
    this.isPaging = true;
    try {
      const page = await this.fetch(request);
      if (load === this.load && page) take(page);
    } finally {
      if (load === this.load) {
        this.isPaging = false;
        this.loadMissed();
      }
    }
  }

  /** What came while something was being read. */
  private loadMissed(): void {
    if (!this.newerWanted) return;
    this.newerWanted = false;
    void this.loadNewer().catch(() => {}); // logged by the client; the list's end is still open
  }
}
