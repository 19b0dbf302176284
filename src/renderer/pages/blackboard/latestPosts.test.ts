/*
 * Counts the requests that reach the server when posts are asked for early and read afterwards.
 * What happens between the two decides whether the early answer still serves. Reading uses it up,
 * so each round starts with nothing waiting.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { Events } from "@/common/events";
import type { PostPage } from "@/common/contract/boardServices";
import type { BoardEvents } from "@/renderer/pages/blackboard/boardEvents";
import { createLatestPosts } from "@/renderer/pages/blackboard/latestPosts";

test("posts that were asked for early serve one reader, unless something has changed or they are old", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const asked: string[] = [];
  const $bus = new Events<BoardEvents>();
  const posts = createLatestPosts($bus, {
    getBlackboardPostList: async ({ blackid }) => (asked.push(blackid), {} as PostPage),
  });
  const countRequests = async (meanwhile: () => unknown): Promise<number> => {
    asked.length = 0;
    posts.askForLatestPosts("1");
    posts.askForLatestPosts("1"); // by the press, then by the click
    await meanwhile();
    await posts.getLatestPosts("1");
    return asked.length;
  };

  expect(await countRequests(() => vi.advanceTimersByTimeAsync(500))).toBe(1);
  // The reader in between takes the early answer, which leaves the second to ask anew.
  expect(await countRequests(() => posts.getLatestPosts("1"))).toBe(2);
  expect(await countRequests(() => $bus.emit("CREATE_POST", { blackid: "1" }))).toBe(2);
  expect(await countRequests(() => $bus.emit("CREATE_POST", { blackid: "2" }))).toBe(1);
  // After 1,500 ms the early answer is past its 1,000 ms and has been dropped.
  expect(await countRequests(() => vi.advanceTimersByTimeAsync(1_500))).toBe(2);
});
