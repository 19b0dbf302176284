/*
 * Drives the paged list against a simulated board whose posts are numbered by floor, so that first
 * floor, last floor and length describe what is on view. Answers are held back until a test lets
 * them go, which makes it possible to start other loads or add posts in between. The last test
 * folds posts instead and looks into the groups.
 */
import { expect, test } from "vitest";
import type { BlackboardPost } from "@/common/contract/boardRecords";
import type { PostPage } from "@/common/contract/boardServices";
import { PagedPosts, postsIn, type PageRequest } from "@/renderer/pages/blackboard/list/PagedPosts";

const postOf = (floor: number) => ({ postid: `p${floor}`, floor }) as BlackboardPost;

/** A board whose posts have the floors 1 to `count()`. Answers wait until they are let go. */
function boardOf(count: () => number) {
  const waiting: Array<() => void> = [];
  const fetch = async ({ direction, lastid, getnearlast }: PageRequest): Promise<PostPage> => {
    // Counted before the wait: a post that comes while the answer is held back is missing from it,
    // as the tests of late posts need.
    const total = count();
    await new Promise<void>((resolve) => waiting.push(resolve));
    const cursor = Number(lastid);
    let last = total;
    if (getnearlast) last = Math.min(cursor + 10, last);
    else if (direction === 1) last = cursor - 1;
    else if (cursor > 0) last = Math.min(cursor + 20, last);
    // Newer than 980 gives 981 to 1,000, older than 981 gives 961 to 980, and around 500 gives 491
    // to 510.
    const first = direction === 0 && cursor > 0 && !getnearlast ? cursor + 1 : Math.max(last - 19, 1);
    const list = Array.from({ length: Math.max(last - first + 1, 0) }, (_, index) => postOf(first + index));
    const isend = direction === 1 ? Number(first === 1) : Number(last === total);
    return { postlist: { list }, forwardid: String(first), lastid: String(Math.max(last, cursor)), isend };
  };
  const letGo = async (): Promise<void> => {
    for (const answer of waiting.splice(0)) answer();
    // A timer runs after the pending promise callbacks, so a load that follows from an answer has
    // been requested by then.
    await new Promise((resolve) => setTimeout(resolve));
  };
  const done = async (work: Promise<unknown>): Promise<void> => {
    let isDone = false;
    void work.finally(() => (isDone = true));
    // Repeats because the work may make its request only after an earlier round.
    while (!isDone) await letGo();
    await work;
  };
  return { fetch, letGo, done };
}
const floorsOf = ({ state }: PagedPosts) => [state.list[0]?.floor, state.list.at(-1)?.floor, state.list.length];

test("what is cut off at one end can be read there again", async () => {
  const { fetch, done } = boardOf(() => 1_000);
  const pages = new PagedPosts(fetch);
  await done(pages.showLatest());
  while (!pages.state.isendTop) await done(pages.loadOlder());
  // Reading upwards keeps the first 200 entries and cuts the newest, which opens the lower end
  // again.
  expect(floorsOf(pages)).toEqual([1, 200, 200]);
  while (!pages.state.isendBottom) await done(pages.loadNewer());
  expect(floorsOf(pages)).toEqual([801, 1_000, 200]);
  expect(pages.state.isendTop).toBe(false);
  await done(pages.loadOlder());
  // Floors 781 to 800 join at the top, so the 20 last ones, 981 to 1,000, are cut.
  expect(floorsOf(pages)).toEqual([781, 980, 200]);
});

test("an answer belongs to the load that asked for it", async () => {
  const { fetch, done } = boardOf(() => 1_000);
  const pages = new PagedPosts(fetch);
  await done(pages.showLatest());
  const older = pages.loadOlder();
  await done(Promise.all([older, pages.showAround(500)]));
  expect(floorsOf(pages)).toEqual([491, 510, 20]);
});

test("a post that comes while older ones are read is not forgotten", async () => {
  let count = 1_000;
  const { fetch, done, letGo } = boardOf(() => count);
  const pages = new PagedPosts(fetch);
  await done(pages.showLatest());
  const older = pages.loadOlder();
  count++;
  // Returns without a request while the older page is under way; it only notes that newer posts
  // are wanted.
  await pages.loadNewer();
  await done(older);
  // Nobody awaits the load that catches up, so its answer has to be let go separately.
  await letGo();
  expect(floorsOf(pages)).toEqual([961, 1_001, 41]);
  expect(pages.state.isendBottom).toBe(true);
});

test("a post that comes while a board is being opened is not missed", async () => {
  let count = 1_000;
  const { fetch, done, letGo } = boardOf(() => count);
  const pages = new PagedPosts(fetch);
  const opening = pages.showLatest();
  count++;
  pages.openEnd();
  await done(opening);
  await letGo();
  expect(floorsOf(pages)).toEqual([981, 1_001, 21]);
});

test("a post that a colleague folds away joins those beside it, and what changes within them shows", async () => {
  const { fetch, done } = boardOf(() => 4);
  const pages = new PagedPosts(fetch);
  await done(pages.showLatest());
  const change = (floor: number, more: Partial<BlackboardPost>): void =>
    pages.change((post) => (post.floor === floor ? { ...post, ...more } : post));
  change(2, { attri: 1 });
  change(4, { attri: 1 });
  // Even a single folded post becomes a group; the two stay apart because floor 3 between them is
  // not folded.
  expect(pages.state.list.map(({ contenttype }) => contenttype)).toEqual([undefined, 8, undefined, 8]);
  change(3, { attri: 1 });
  change(4, { flag: 3 });
  const shown = pages.state.list.map((entry) => postsIn(entry).map(({ floor, flag }) => (flag ? -floor : floor)));
  expect(shown).toEqual([[1], [2, 3, -4]]);
});
