import type { PostPage } from "@/common/contract/boardServices";
import { ApiRetryWrapper } from "@/renderer/pages/blackboard/ApiRetryWrapper";
import { nextPicture } from "@/renderer/platform/nextPicture";
import type { Platform } from "@/renderer/platform/platform";

export const postPageSize = 20;
/** What comes after the posts does not wait for a slow server. */
const patienceMs = 300;

/** Who opens a board wants to see its posts: they are asked for before its page is made, and all else comes after them. */
export function createLatestPosts(Api: Pick<Platform["Api"], "getBlackboardPostList">) {
  let waiting: { readonly blackid: string; readonly page: Promise<PostPage | undefined> } | undefined;
  let arrival = Promise.resolve();

  const read = (blackid: string): Promise<PostPage | undefined> =>
    ApiRetryWrapper(Api.getBlackboardPostList, { blackid, limit: postPageSize, version: 1, direction: 0, lastid: "0" });

  return {
    askForLatestPosts(blackid: string): void {
      const page = read(blackid);
      const asked = (waiting = { blackid, page });
      // What nobody has taken until it comes grows old.
      const arrive = (): void => {
        if (waiting === asked) waiting = undefined;
      };
      arrival = page.then(arrive, arrive);
    },
    /** Those that are on their way serve the first who reads them. */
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
