/*
 * Builds the routes of the documents' window. Home comes with the window, search and the template
 * store are fetched when first visited, and unknown paths lead home. Before each change of page
 * the waiting calls are dropped, except at the first.
 */
import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import LettrioAppHome from "@/renderer/pages/lettrio/home/LettrioAppHome.vue";

/** `cancelWaitingCalls` drops what the page being left still waits for. */
export function createLettrioRouter(cancelWaitingCalls: () => void, history: RouterHistory = createWebHashHistory()): Router {
  const router = createRouter({
    history,
    routes: [
      { path: "/", name: "home", component: LettrioAppHome },
      { path: "/search", name: "search", component: () => import("@/renderer/pages/lettrio/search/LettrioSearchPage.vue") },
      {
        path: "/templateStore",
        name: "templateStore",
        component: () => import("@/renderer/pages/lettrio/templates/TemplateStore.vue"),
        // Only these three values of the query reach the store as props.
        props: ({ query: { focusTab, spaceId, folderId } }) => ({ focusTab, spaceId, folderId }),
      },
      { path: "/:rest(.*)*", redirect: "/" },
    ],
  });
  router.beforeEach((_to, from) => {
    if (from.matched.length > 0) cancelWaitingCalls(); // at first the window itself is asking
  });
  return router;
}
