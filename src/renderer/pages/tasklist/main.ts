/*
 * Waits for the started page, then mounts the task list.
 */
import TasklistWindow from "@/renderer/pages/tasklist/TasklistWindow.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(TasklistWindow)).app.mount("#app");
