/*
 * Runs GlobalHistory against the real index router on a memory history. Places are reached by
 * route through goTo, or by folder through enter, and onView follows both ways, so a test can
 * compare what the member would see after each step. The router, the history and both records are
 * made anew before each test.
 */
import { beforeEach, expect, test } from "vitest";
import { createMemoryHistory, type Router } from "vue-router";
import { GlobalHistory } from "@/renderer/pages/index/history/GlobalHistory";
import { createIndexRouter } from "@/renderer/pages/index/router";

let router: Router;
let history: GlobalHistory;
/** What the member sees, whoever has led there. */
let onView: string;
/**
 * Counts finished navigations, which shows whether a step needed a route or went by the folder
 * event.
 */
let routes: number;

const goTo = (path: string): Promise<unknown> => router.push(path);
const enter = (topId: string, id: string): void => {
  onView = id;
  history.enterFolder({ topId, id }, { isPushNewState: true });
};
/**
 * A step to another space pushes a route and doesn't hand back its promise. The timeout lets that
 * navigation finish before onView is read.
 */
async function after(move: () => void): Promise<string> {
  move();
  await new Promise((resolve) => setTimeout(resolve));
  return onView;
}

beforeEach(() => {
  router = createIndexRouter(() => {}, createMemoryHistory());
  history = new GlobalHistory(router);
  [onView, routes] = ["", 0];
  router.afterEach(({ params, query }) => {
    onView = String(query["folderid"] ?? params["id"]);
    routes += 1;
  });
  // A step between folders of one space changes no route, so without this listener onView would
  // keep the old folder.
  history.on("innerSpaceRouterChange", ({ folderid = "" }) => (onView = folderid));
});

test("back and forward lead through folders without a route, and through spaces with one", async () => {
  await goTo("/space/1/a/all");
  enter("a", "a1");
  enter("a", "a2");
  await goTo("/space/1/b/all");
  expect(routes).toBe(2);

  const back = () => history.back();
  // The entries are a, a1, a2, b. The step from b to a2 changes the space and takes the third
  // route; a1 and a come by event, and the fourth step finds no entry and leaves a on view.
  expect([await after(back), await after(back), await after(back), await after(back)]).toEqual(["a2", "a1", "a", "a"]);
  expect(routes).toBe(3);
  const next = () => history.next();
  expect([await after(next), await after(next), await after(next), await after(next)]).toEqual(["a1", "a2", "b", "b"]);
  expect([history.isCanBack.value, history.isCanNext.value]).toEqual([true, false]);
});

test("after a step back the next place is still the next one, and another takes the place of all that followed", async () => {
  await goTo("/space/1/a/all");
  enter("a", "a1");
  enter("a", "a2");
  history.go(-2);
  // From a, the next entry is a1 already, so the position moves on and a2 stays ahead. Entering a3
  // afterwards cuts a2 off.
  enter("a", "a1");
  expect(history.isCanNext.value).toBe(true);
  enter("a", "a3");
  expect(history.isCanNext.value).toBe(false);
  expect(await after(() => history.back())).toBe("a1");
});

test("the same place is no step, whatever way has led there, and a search without a word is none", async () => {
  await goTo("/space/1/a/all?folderid=a1&rand=1");
  // Two places in a space are equal when space and folder are, so another rand or fileId adds no
  // entry.
  await goTo("/space/1/a/all?folderid=a1&rand=2&fileId=f");
  enter("a", "a1");
  await goTo("/space/1/searchId/search");
  expect(history.isCanBack.value).toBe(false);
});

test("of more than a hundred places the oldest are forgotten", async () => {
  // This makes 101 entries, a0 to a100, of which a0 falls out.
  for (let at = 0; at <= 100; at++) enter("a", `a${at}`);
  expect(await after(() => history.back())).toBe("a99");
  expect(await after(() => history.go(-98))).toBe("a1");
  expect(history.isCanBack.value).toBe(false);
});

test("a folder that is gone takes its own places with it, and no others", async () => {
  await goTo("/space/1/a/all");
  for (const folder of ["a1", "gone", "a2", "gone", "a3"]) enter("a", folder);
  await after(() => history.go(-2));
  await after(() => history.back());
  // The entries a, a1, gone, a2, gone, a3 become a, a1, a, a2, a3: the one on view turns into the
  // top of the space, the other is dropped.
  history.forgetFolder({ topId: "a", id: "gone" }); // on the way back from a2: the first one was on view
  const places: string[] = [];
  for (let steps = 0; steps < 3; steps++) places.push(await after(() => history.next()));
  expect(places).toEqual(["a2", "a3", "a3"]);
  history.go(-3);
  expect([await after(() => history.back()), history.isCanBack.value]).toEqual(["a", false]);
});

test("a search knows where it has begun, also when another one went before", async () => {
  await goTo("/space/1/a/all");
  enter("a", "a1");
  await goTo("/space/1/searchId/search?keyword=x");
  // The route still named just the space when the search began; a1 is known from the history's
  // entry.
  expect(history.findPlaceBeforeSearch()).toEqual({ roomId: "a", folderId: "a1" });
});
