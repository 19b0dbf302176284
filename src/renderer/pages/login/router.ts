import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import LoginBindPhone from "@/renderer/pages/login/LoginBindPhone.vue";
import LoginOpenDisk from "@/renderer/pages/login/LoginOpenDisk.vue";
import LoginSuccess from "@/renderer/pages/login/LoginSuccess.vue";
import LoginWorkCard from "@/renderer/pages/login/LoginWorkCard.vue";
import ScanCode from "@/renderer/pages/login/ScanCode.vue";

/** From the code to the main window. Where there is a Halyx, the code only stands in for it. */
export function createLoginRouter(isStandalone: boolean, history: RouterHistory = createWebHashHistory()): Router {
  return createRouter({
    history,
    routes: [
      { path: "/scanCode", name: "scanCode", component: ScanCode },
      { path: "/scanCodeFollowHalyx", name: "scanCodeFollowHalyx", component: ScanCode, props: { followsHalyx: true } },
      { path: "/loginSuccess", name: "loginSuccess", component: LoginSuccess },
      { path: "/bindPhone", name: "bindPhone", component: LoginBindPhone },
      { path: "/workCard", name: "workCard", component: LoginWorkCard },
      { path: "/loginOpenDisk", name: "loginOpenDisk", component: LoginOpenDisk },
      { path: "/:rest(.*)*", redirect: { name: isStandalone ? "scanCode" : "scanCodeFollowHalyx" } },
    ],
  });
}
