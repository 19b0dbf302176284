/*
 * Starts MemberManage through startPage and mounts the app that comes back.
 */
import MemberManage from "@/renderer/pages/memberManage/MemberManage.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(MemberManage)).app.mount("#app");
