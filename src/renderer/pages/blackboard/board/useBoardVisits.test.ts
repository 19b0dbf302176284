/*
 * Runs useBoardVisits behind a real router with a memory history and checks what the server and
 * Halyx are told as the member moves between boards, leaves the window or closes it. The fakes
 * append short lines to `told`, such as "1 read 2" for board 1 read on the way in, and each helper
 * empties that list as it hands it out. Order therefore matters within a test: every step starts
 * from the state that the one before has left.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, onTestFinished, test, vi } from "vitest";
import { defineComponent, h } from "vue";
import { createMemoryHistory, createRouter, RouterView } from "vue-router";
import { useBoardVisits } from "@/renderer/pages/blackboard/board/useBoardVisits";
import { boardWindowKey, createBoardWindow, type BoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { openTestPage } from "@/renderer/testPage.fixture";

/** A window that shows board 1. `told` takes what server and Halyx hear. */
async function openBoard(told: string[]) {
  // The setup calls the composable and then returns a render function that shows nothing.
  const component = defineComponent(() => (useBoardVisits(), () => null));
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: "/board/:id", component },
      { path: "/other", component: { render: () => null } },
    ],
  });
  // The route has to be there before the page is mounted, because the composable enters the board
  // of the current route at once.
  await router.push("/board/1");
  let boardWindow!: BoardWindow;
  await openTestPage(() => h(RouterView), {
    service(method, [record]) {
      // The requests name the board differently, so a field that one of them lacks is undefined
      // here.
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
  return { router, boardWindow };
}

test("who leaves a board has read it, unless Halyx has led them there", async () => {
  const told: string[] = [];
  const { router, boardWindow } = await openBoard(told);
  // An empty path stays where it is and just waits. Sorting makes the order among parallel
  // requests irrelevant.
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
  // Not followed by a wait, so board 3 is left but the server has not been told. The post that
  // comes now takes it off that list, and neither "3 read 4" nor "3 erased" follows.
  await router.push("/board/4");
  boardWindow.$bus.emit("CREATE_POST", { blackid: "3" });
  expect(await heard("")).toEqual(["3 Halyx 2", ...entered("4")]); // nobody has seen that post

  await heard("/board/3");
  await router.push("/board/4");
  // Board 3 is still waiting to be told and board 4 is on view; both have to go out without
  // waiting for any posts.
  window.dispatchEvent(new Event("pagehide")); // the window is closed at once
  await flushPromises();
  expect(told).toEqual(expect.arrayContaining(["3 erased", "3 read 4", "4 erased", "4 read 4"]));
  await heard("");

  await heard("/board/3");
  // The flag holds for one way out: leaving clears it, so the next visit to board 3 is erased as
  // usual.
  boardWindow.store.commit("setDisabledEraseUnread", true);
  expect(await heard("/other")).toEqual(["3 Halyx 2"]);
  await heard("/board/3");
  expect(await heard("/other")).toContain("3 erased");
});

test("what comes while the window is not in use stays new until it is used again, and what the member sees is read", async () => {
  // The pause after a post runs on timers and the shortest look on performance.now, so both have
  // to follow the same fake clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const told: string[] = [];
  const { router, boardWindow } = await openBoard(told);
  const after = async (ms: number): Promise<readonly string[]> => {
    await vi.advanceTimersByTimeAsync(ms);
    return told.splice(0).filter((line) => !line.includes("Halyx"));
  };
  const use = (isUsed: boolean): void => {
    // The answer has to change before the event, as the listeners ask whether the window is in use
    // when they hear it.
    hasFocus.mockReturnValue(isUsed);
    window.dispatchEvent(new Event(isUsed ? "focus" : "blur"));
  };
  const post = (): void => boardWindow.$bus.emit("CREATE_POST", { blackid: "1" });
  const allRead = ["1 read 4", "1 erased"];
  await after(1_000);

  // The pause is 3000 ms. After 2000 ms nothing is told, the next post starts it anew, and both
  // posts end in a single "1 read 2".
  post();
  expect(await after(2_000)).toEqual([]);
  post();
  expect(await after(5_000)).toEqual(["1 read 2"]);
  post();
  // Leaving the window doesn't wait for the pause: the post was on view, so it is told as read on
  // the way out.
  use(false);
  expect(await after(5_000)).toEqual(allRead);

  // This post arrives behind the member's back, so even the end of the window must not count it as
  // read.
  post();
  window.dispatchEvent(new Event("pagehide"));
  expect(await after(5_000)).toEqual([]);
  use(true);
  // No time has passed since the window came to the front, which is less than the 500 ms that
  // count as having looked.
  await router.push("/board/2"); // by the click that brought the window to the front
  expect(await after(100)).not.toContain("1 read 4");

  await router.push("/board/1");
  await after(1_000);
  use(false);
  await after(1_000);
  post();
  // Now the window stays in front for 1000 ms: long enough to have seen the post, too short for
  // the pause to end, so the blur is what tells it.
  use(true);
  await after(1_000);
  use(false);
  expect(await after(0)).toEqual(allRead);
});
