/*
 * Lets a caller act on boards directly, in the name of a member id, without a request to an
 * endpoint. The methods hand the work to the functions for posts, tasks and membership, and bring
 * arguments and results into a simpler form on the way. They work on the boards of the world they
 * were made with, so their changes show up for whoever reads that world. As all of them are async,
 * a refusal arrives as a rejected promise.
 */
import type { PostContent } from "@/common/contract/boardRecords";
import { Random } from "../company/random";
import { addMembers } from "./changeBoards";
import { textContent } from "./content";
import type { BoardControl } from "./control";
import { growPosts } from "./growBoards";
import { boardOf, isMemberOf, ownBoard } from "./rights";
import { changeTask, createTask, deleteTask, discussTask, newTaskList, writeChanges } from "./tasks";
import { createPost, createReply, deletePost, modifyPost, react, type BoardWorld } from "./writePosts";

const contentOf = (content: string | PostContent): PostContent => (typeof content === "string" ? textContent(content) : content);

export function makeBoardControl(world: BoardWorld): BoardControl {
  const { boardNotices, boards } = world;
  return {
    boardsOf: async (vid) =>
      boards.all.filter((board) => !board.isDeleted && isMemberOf(world, board, vid)).map(({ id, name }) => ({ id, name })),
    writePost: async (by, boardId, written, postId) => {
      const sent = { creator: by, content: contentOf(written) };
      // A post id makes the text a reply to that post; without one it becomes a post of its own.
      // Either way the id of the new entry comes back.
      return (postId ? createReply(world, { boardId, postId }, sent, false) : createPost(world, boardId, sent)).id;
    },
    editPost: async (by, place, written) => modifyPost(world, place, by, contentOf(written)),
    removePost: async (by, place) => deletePost(world, place, by),
    reactToPost: async (by, place, url, isGiven = true) => react(world, place, by, url, isGiven),
    acceptIntoBoard: async (boardId, vid) => {
      const board = boardOf(world, boardId);
      // Only somebody with an open request can be accepted; the adding then runs under the id of
      // the board's creator.
      if (!board.requests.has(vid)) throw new Error(`${vid} has not asked to join`);
      addMembers(world, board, board.creator, [vid]);
    },
    tasksOf: async (boardId) => {
      const board = boardOf(world, boardId);
      // Looking at the tasks creates the list when there is none yet, and no notice goes out for
      // it.
      board.taskList ??= newTaskList(world, board);
      return board.taskList.tasks.map(({ id, cells, discussPostId }) => ({
        id,
        title: String(cells.get("title")),
        discussPostId,
      }));
    },
    writeTask: async (by, boardId, taskId, cells) => {
      const board = ownBoard(world, boardId, by);
      board.taskList ??= newTaskList(world, board);
      // Both ways find the list through the board, so it has to exist by now. An empty taskId
      // means a new task.
      if (!taskId) return createTask(world, board, by, writeChanges(cells)).id;
      changeTask(world, board, by, taskId, writeChanges(cells));
      return taskId;
    },
    removeTask: async (by, boardId, taskId) => deleteTask(world, ownBoard(world, boardId, by), by, taskId),
    discussTask: async (by, boardId, taskId, text) => discussTask(world, ownBoard(world, boardId, by), by, taskId, text),
    growPosts: async (boardId, count) => {
      const board = boardOf(world, boardId);
      // The present number of posts is part of the seed: the same state gives the same seed, and a
      // board that has grown gives a new one.
      const random = new Random(`${world.company.seed}, ${boardId}, ${board.posts.length}`);
      growPosts(world, board, count, Math.floor(Date.now() / 1000), random);
    },
    holdBoardEchoes: async (isHeld) => boardNotices.holdEchoes(isHeld),
  };
}
