import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { defineComponent, h } from "vue";
import { createMemoryHistory, createRouter, RouterView } from "vue-router";
import { useBoardVisits } from "@/renderer/pages/blackboard/board/useBoardVisits";
import { boardWindowKey, createBoardWindow, type BoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { openTestPage } from "@/renderer/testPage.fixture";

test("who leaves a board has read it, unless Halyx has led them there", async () => {
  const told: string[] = [];
  const component = defineComponent(() => (useBoardVisits(), () => null));
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: "/board/:id", component },
      { path: "/other", component: { render: () => null } },
    ],
  });
  await router.push("/board/1");
  let boardWindow!: BoardWindow;
  await openTestPage(() => h(RouterView), {
    service(method, [record]) {
      const { black_id: id, readed_scene: scene, blackboard_id: erased } = record as Readonly<Record<string, string | number>>;
      if (method.endsWith("reportNewPostRead")) told.push(`${id} read ${scene}`);
      if (method.endsWith("eraseUnread")) told.push(`${erased} erased`);
      return {};
    },
    shell: {
      answers: {
        nimbra_message: (_name: string, { bbId, type }: { bbId?: string; type?: number }) =>
          bbId && told.push(`${bbId} Halyx ${type}`),
      },
    },
    prepare({ app, platform }) {
      boardWindow = createBoardWindow(platform, () => {});
      app.provide(boardWindowKey, boardWindow).use(router);
    },
  });
  const heard = async (path: string): Promise<readonly string[]> => {
    if (path) await router.push(path);
    await boardWindow.actions.afterLatestPosts();
    await flushPromises();
    return told.splice(0).sort();
  };
  const entered = (id: string) => [`${id} Halyx 1`, `${id} read 2`];
  expect(await heard("")).toEqual(entered("1"));
  expect(await heard("/board/2")).toEqual(["1 Halyx 2", "1 erased", "1 read 4", ...entered("2")]);
  expect(await heard("/other")).toEqual(["2 Halyx 2", "2 erased", "2 read 4"]);

  await heard("/board/3");
  await router.push("/board/4");
  boardWindow.$bus.emit("CREATE_POST", { blackid: "3" });
  expect(await heard("")).toEqual(["3 Halyx 2", ...entered("4")]); // nobody has seen that post

  await heard("/board/3");
  await router.push("/board/4");
  window.dispatchEvent(new Event("pagehide")); // the window is closed at once
  await flushPromises();
  expect(told).toEqual(expect.arrayContaining(["3 erased", "3 read 4", "4 erased", "4 read 4"]));
  await heard("");

  const hidden = vi.spyOn(document, "hidden", "get");
  const turn = async (isHidden: boolean): Promise<readonly string[]> => {
    hidden.mockReturnValue(isHidden);
    document.dispatchEvent(new Event("visibilitychange"));
    return heard("");
  };
  await turn(false);
  expect(await turn(true)).toEqual(["4 erased", "4 read 4"]);
  window.dispatchEvent(new Event("pagehide"));
  expect(await heard("")).toEqual([]); // what has come while nobody could see it stays new
  await turn(false);

  await heard("/board/3");
  boardWindow.store.commit("setDisabledEraseUnread", true);
  expect(await heard("/other")).toEqual(["3 Halyx 2"]);
  await heard("/board/3");
  expect(await heard("/other")).toContain("3 erased");
});
