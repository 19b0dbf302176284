import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import FilePage from "@/renderer/pages/index/files/FilePage.vue";
import RecentPage from "@/renderer/pages/index/files/RecentPage.vue";
import SpaceView from "@/renderer/pages/index/space/SpaceView.vue";

/**
 * The path names the space, the query the folder in it and what else a page has to know: of the path's own fields only those that it
 * spells are kept. `cancelWaitingCalls` drops what the space being left still waits for.
 */
export function createIndexRouter(cancelWaitingCalls: () => void, history: RouterHistory = createWebHashHistory()): Router {
  const router = createRouter({
    history,
    routes: [
      {
        path: "/space/:corpid/:id",
        name: "spaceDetail",
        component: SpaceView,
        redirect: (to) => ({ name: "all", params: to.params, query: to.query }),
        children: [
          { path: "recent", name: "recent", component: RecentPage },
          { path: "search", name: "search", component: () => import("@/renderer/pages/index/files/SearchPage.vue") },
          { path: "all", name: "all", component: FilePage },
        ],
      },
      { path: "/space", name: "space", component: SpaceView },
      { path: "/contact", name: "contact", component: () => import("@/renderer/pages/contact/ContactPage.vue") },
      { path: "/", name: "index", redirect: "/space" },
      { path: "/:rest(.*)*", redirect: "/" },
    ],
  });

  router.beforeEach((to, from) => {
    if (to.params.id && from.params.id && to.params.id !== from.params.id) cancelWaitingCalls();
  });
  return router;
}
