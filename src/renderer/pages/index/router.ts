import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import FilePage from "@/renderer/pages/index/files/FilePage.vue";
import SpacePage from "@/renderer/pages/index/space/SpacePage.vue";
import SpaceSkeleton from "@/renderer/pages/index/space/SpaceSkeleton.vue";

/** `cancelWaitingCalls` drops what the space being left still waits for. */
export function createIndexRouter(cancelWaitingCalls: () => void, history: RouterHistory = createWebHashHistory()): Router {
  const router = createRouter({
    history,
    routes: [
      {
        path: "/space/:corpid/:id",
        name: "spaceDetail",
        redirect: (to) => ({ name: "all", params: to.params }),
        children: [
          { path: "recent", name: "recent", component: SpacePage },
          { path: "all", name: "all", component: FilePage },
        ],
      },
      { path: "/space", name: "space", component: SpaceSkeleton },
      { path: "/", name: "index", redirect: "/space" },
      { path: "/:rest(.*)*", redirect: "/" },
    ],
  });

  router.beforeEach((to, from) => {
    if (to.params.id && from.params.id && to.params.id !== from.params.id) cancelWaitingCalls();
  });
  return router;
}
