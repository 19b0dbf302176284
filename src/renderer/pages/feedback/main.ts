/*
 * Starts the feedback page and mounts it once startPage has resolved.
 */
import Feedback from "@/renderer/pages/feedback/Feedback.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(Feedback)).app.mount("#app");
