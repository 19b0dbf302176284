import type { PostContent } from "@/common/contract/boardRecords";
import type { WrittenColumn } from "./tasks";

/** A post, or with `replyId` a reply to it. */
export type PostPlace = { readonly boardId: string; readonly postId: string; readonly replyId?: string };

/** What colleagues do in boards, and how their server treats its clients. */
export interface BoardControl {
  /** Those that the member belongs to. */
  boardsOf(vid: string): Promise<Array<{ id: string; name: string }>>;
  /** Answers its id. With `postId` it is a reply to that post. */
  writePost(by: string, boardId: string, content: string | PostContent, postId?: string): Promise<string>;
  editPost(by: string, place: PostPlace, content: string | PostContent): Promise<void>;
  removePost(by: string, place: PostPlace): Promise<void>;
  /** Gives a reaction, or takes it back. */
  reactToPost(by: string, place: PostPlace, url: string, isGiven?: boolean): Promise<void>;
  /** The creator accepts a request to join. */
  acceptIntoBoard(boardId: string, vid: string): Promise<void>;
  /** Of the board's task list, which is made when there is none yet. */
  tasksOf(boardId: string): Promise<Array<{ id: string; title: string; discussPostId: string }>>;
  /** Gives a task these values, or with an empty id makes one; answers its id. `remarks` are JSON text, an `assignor` is a member id. */
  writeTask(
    by: string,
    boardId: string,
    taskId: string,
    cells: Readonly<Partial<Record<WrittenColumn, unknown>>>,
  ): Promise<string>;
  removeTask(by: string, boardId: string, taskId: string): Promise<void>;
  /** Answers the post that holds the discussion. */
  discussTask(by: string, boardId: string, taskId: string, text: string): Promise<string>;
  /** So many more posts, which nobody is told of. */
  growPosts(boardId: string, count: number): Promise<void>;
  /** Members don't hear of what they do themselves until it is lifted. */
  holdBoardEchoes(isHeld: boolean): Promise<void>;
}

export const boardControlNames: Readonly<Record<keyof BoardControl, true>> = {
  boardsOf: true,
  writePost: true,
  editPost: true,
  removePost: true,
  reactToPost: true,
  acceptIntoBoard: true,
  tasksOf: true,
  writeTask: true,
  removeTask: true,
  discussTask: true,
  growPosts: true,
  holdBoardEchoes: true,
};
