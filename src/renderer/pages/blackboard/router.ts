import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import BoardPage from "@/renderer/pages/blackboard/board/BoardPage.vue";

/** No board, post or reply is "" or "0". */
export type BoardRoute = { readonly id: string; readonly postid: string; readonly replyid: string };

export const boardRoute = (id = "", postid = "0", replyid = "0") =>
  ({ name: "board", params: { id: id || "0", postid, replyid } }) as const;

export const createBoardRouter = (history: RouterHistory = createWebHashHistory()): Router =>
  createRouter({
    history,
    routes: [
      { path: "/board/:id/:postid/:replyid", name: "board", component: BoardPage },
      {
        path: "/tasklist/:id/:listid",
        name: "tasklist",
        props: true,
        component: () => import("@/renderer/pages/blackboard/tasks/TasklistPage.vue"),
      },
      {
        path: "/task/:id/:listid/:taskid",
        name: "task",
        props: true,
        component: () => import("@/renderer/pages/blackboard/tasks/TaskPage.vue"),
      },
      { path: "/:rest(.*)*", redirect: boardRoute() },
    ],
  });
