/*
 * Maps the hash part of the window's address to the pages of the blackboard window. The board's
 * page is loaded along with this module, the other pages arrive by dynamic import when their route
 * is entered. A path that matches none of the named routes, `/` included, is redirected.
 */
import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import BoardPage from "@/renderer/pages/blackboard/BoardPage.vue";

/**
 * `boardRoute()` is called once, while the router is made, so the target of the fallback stays the
 * same afterwards.
 */
export const createBoardRouter = (history: RouterHistory = createWebHashHistory()): Router =>
  createRouter({
    history,
    routes: [
      { path: "/board/:id/:postid/:replyid", name: "board", component: BoardPage },
      {
        path: "/tasklist/:id/:listid",
        name: "tasklist",
        props: true,
        // `props: true` hands `id` and `listid` to the page as props of those names, so renaming
        // one here means renaming it there.
        component: () => import("@/renderer/pages/blackboard/tasks/TasklistPage.vue"),
      },
      {
        path: "/task/:id/:listid/:taskid",
        name: "task",
        props: true,
        component: () => import("@/renderer/pages/blackboard/tasks/TaskPage.vue"),
      },
      {
        path: "/newPost",
        name: "newPost",
        component: () => import("@/renderer/pages/blackboard/side/NewPosts.vue"),
      },
      {
        path: "/mentionMe/:postid",
        name: "mentionMe",
        component: () => import("@/renderer/pages/blackboard/side/MentionMe.vue"),
      },
      {
        path: "/blackboardSquare/:force",
        name: "blackboardSquare",
        component: () => import("@/renderer/pages/blackboard/side/BlackboardSquare.vue"),
      },
      {
        path: "/archived",
        name: "archived",
        component: () => import("@/renderer/pages/blackboard/side/ArchivedBoards.vue"),
      },
      {
        path: "/createBlackboard",
        name: "createBlackboard",
        component: () => import("@/renderer/pages/blackboard/side/CreateBlackboard.vue"),
      },
      {
        path: "/joinBlackboard/:type/:id/:blackName/:team_id?/:groupName?",
        name: "joinBlackboard",
        // The last two parts may be absent: `/joinBlackboard/1/5/secret` matches as well as
        // `/joinBlackboard/2/6/other/t1/T1`.
        component: () => import("@/renderer/pages/blackboard/side/JoinBoard.vue"),
      },
      { path: "/:rest(.*)*", redirect: boardRoute() },
    ],
  });
