/*
 * Mounts the window on a fixture task server, names a list to it over the bridge and then changes
 * a task on that server. A focus event must bring the new text in, and a click on the task must
 * hand its link to the main service.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { h, provide } from "vue";
import { taskRequestKey } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import { createTaskServer } from "@/renderer/pages/blackboard/tasks/taskServer.fixture";
import TasklistWindow from "@/renderer/pages/tasklist/TasklistWindow.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

test("the window shows the list that it is told of, reads it when somebody looks, and leads to the boards' window", async () => {
  const server = createTaskServer([{ title: "封样" }]);
  const page = {
    setup() {
      provide(taskRequestKey, server.request);
      return () => h(TasklistWindow);
    },
  };
  const opened: string[] = [];
  const mainService = { openSchemeUrl: async (url: string) => void opened.push(url) };
  const { root, bridge } = await openTestPage(page, { shell: { modules: { mainService } } });
  bridge.emit("tasklist_win_ready", { id: "7_3", isFirstLaunch: false, startTime: 0 });
  await flushPromises();

  // The change goes straight to the server, past the window's own controls; the focus event below
  // stands for somebody who looks again.
  await server.request("modifybbtask", {
    black_id: "7",
    table_id: "3",
    row_id: "1",
    opers: [{ column_id: "c0", text_value: "复测" }],
  });
  dispatchEvent(new Event("focus"));
  await flushPromises();
  expect(root.textContent).toContain("复测");
  root.querySelector<HTMLElement>(".bb_task_open")!.click();
  // The id "7_3" comes back in two parts, id=7 and listid=3.
  expect(opened).toEqual(["chalkra://public.action/opentasklist?type=2&id=7&listid=3&taskid=1"]);
});
