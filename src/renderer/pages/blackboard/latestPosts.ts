import type { Events } from "@/common/events";
import type { PostPage } from "@/common/contract/boardServices";
import { ApiRetryWrapper } from "@/renderer/pages/blackboard/ApiRetryWrapper";
import type { BoardEvents } from "@/renderer/pages/blackboard/boardEvents";
import { nextPicture } from "@/renderer/platform/nextPicture";
import type { Platform } from "@/renderer/platform/platform";

export const postPageSize = 20;
/** What comes after the posts does not wait for a slow server. */
const patienceMs = 300;

/** So long they may wait for whoever opens the board. */
const freshMs = 1_000;

/** Who opens a board wants to see its posts: they are asked for before its page is made, and all else comes after them. */
export function createLatestPosts($bus: Pick<Events<BoardEvents>, "on">, Api: Pick<Platform["Api"], "getBlackboardPostList">) {
  let waiting: { readonly blackid: string; readonly page: Promise<PostPage | undefined> } | undefined;
  let arrival = Promise.resolve();

  const read = (blackid: string): Promise<PostPage | undefined> =>
    ApiRetryWrapper(Api.getBlackboardPostList, { blackid, limit: postPageSize, version: 1, direction: 0, lastid: "0" });

  // Nobody would tell the list of a change that has come before it is there.
  for (const change of ["CREATE_POST", "POST_CHANGE", "CREATE_POSTREPLY", "POSTREPLY_CHANGE"] as const)
    $bus.on(change, ({ blackid }) => {
      if (waiting?.blackid === blackid) waiting = undefined;
    });

  return {
    askForLatestPosts(blackid: string): void {
      if (waiting?.blackid === blackid) return;
      const page = read(blackid);
      const asked = (waiting = { blackid, page });
      const forget = (): void => {
        if (waiting === asked) waiting = undefined;
      };
      setTimeout(forget, freshMs);
      arrival = page.then(() => {}, forget);
    },
    /** Those that were asked for serve the first who reads them. */
    getLatestPosts(blackid: string): Promise<PostPage | undefined> {
      const asked = waiting;
      waiting = undefined;
      return asked?.blackid === blackid ? asked.page : read(blackid);
    },
    /** For what can wait until the posts of the board that is being opened have been drawn. */
    async afterLatestPosts(): Promise<void> {
      await Promise.race([arrival, new Promise((resolve) => setTimeout(resolve, patienceMs))]);
      await nextPicture();
    },
  };
}
