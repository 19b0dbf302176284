import { expect, test } from "vitest";
import type { PostPage } from "@/common/contract/boardServices";
import { createLatestPosts } from "@/renderer/pages/blackboard/latestPosts";

test("posts that were asked for early serve one reader, and nobody once they have come", async () => {
  const requests: Array<{ readonly blackid: string; readonly answer: (page: PostPage) => void }> = [];
  const posts = createLatestPosts({
    getBlackboardPostList: ({ blackid }) => new Promise((answer) => requests.push({ blackid, answer })),
  });
  const page = {} as PostPage;

  posts.askForLatestPosts("1");
  const first = posts.getLatestPosts("1");
  expect(requests).toHaveLength(1);
  void posts.getLatestPosts("1"); // what has been posted meanwhile has to be in there
  expect(requests).toHaveLength(2);
  requests[0]!.answer(page);
  expect(await first).toBe(page);

  posts.askForLatestPosts("2");
  requests[2]!.answer(page);
  await posts.afterLatestPosts();
  void posts.getLatestPosts("2");
  expect(requests.map(({ blackid }) => blackid)).toEqual(["1", "1", "2", "2"]);
});
