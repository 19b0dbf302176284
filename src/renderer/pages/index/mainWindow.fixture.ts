/*
 * Sets up the main window for tests with a made-up company, spaces and service. A test passes
 * `serviceWith` a function that lists spaces, gives the result to `openMainWindow`, and then reads
 * names or clicks buttons on the page it gets back. `later` lets a test decide when an answer
 * arrives.
 */
import { flushPromises } from "@vue/test-utils";
import { createMemoryHistory, type Router } from "vue-router";
import type { CorpList } from "@/common/contract/corpManager";
import type { SpaceInfo } from "@/common/contract/roomManager";
import App from "@/renderer/pages/index/App.vue";
import { createIndexRouter } from "@/renderer/pages/index/router";
import type { FakeShell } from "@/renderer/platform/fakeBridge";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const corp = { corpid: "8", name: "云岭科技", vid: "5", logo: "", acct_type: 0, is_personal_corp: false };
export const corps: CorpList = { targetUser: null, targetCorpList: [{ corpid: "8", corpInfo: corp }], currentCorpId: "8" };

/**
 * Fields in `place` win over the defaults, since they are spread last.
 */
export const space = (space_id: string, place: Partial<SpaceInfo> = {}): SpaceInfo => ({
  space_id,
  name: `空间 ${space_id}`,
  type: 1,
  mtime: 0,
  create_corp_id: "8",
  icon_url: "",
  sticky_time: 0,
  shield: false,
  pos: 0,
  top_pos: 0,
  operatorAuth: 2,
  viewType: "list",
  sortType: "",
  shareUrl: "",
  ...place,
});
export const mine = space("mine", { type: 2, name: "我的文件" });

export function later<Value>() {
  // The promise runs its callback at once, so the real `resolve` is in place before the function
  // returns.
  let resolve: (value: Value) => void = () => {};
  const promise = new Promise<Value>((done) => (resolve = done));
  return { promise, resolve };
}

/** Answers the space list as given, everything else as a company at work would. */
export const serviceWith =
  (listSpaces: (isLocal: boolean) => unknown): FakeService =>
  (method, args) => {
    // Has to come before the prefix test below, which would answer this method with an object
    // instead of a list.
    if (method === "FileListFetcher.listFileRemoteIdByParentIdAndCondition") return [];
    if (method.startsWith("FileListFetcher.")) return { fileList: [], parentSegments: [], ret: 0 };
    if (method === "CorpManager.getCorpList") return corps;
    // The last argument tells the local store from the server, so a test can answer the two
    // differently.
    return method.startsWith("RoomManager.getRoomList") ? listSpaces(args.at(-1) as boolean) : undefined;
  };

export async function openMainWindow(service: FakeService, shell?: FakeShell) {
  let router: Router | undefined;
  const page = await openTestPage(App, {
    service,
    shell,
    prepare({ app, platform }) {
      // The history lives in memory, so a test leaves the address of its page alone.
      router = createIndexRouter(platform.invoke.cancel, createMemoryHistory());
      app.use(router);
    },
  });
  // Looked up anew at each call, as rendering may replace the entries.
  const entries = () => [...page.root.querySelectorAll("nav .nb_leftbar_item")] as HTMLElement[];
  return {
    ...page,
    router: router as Router,
    names: () => entries().map((entry) => entry.textContent),
    openName: () => page.root.querySelector("#spaceHeader h1")?.textContent,
    click: async (name: string) => {
      // The name must match the whole trimmed text; without such a button nothing is clicked.
      [...page.root.querySelectorAll("button")].find((button) => button.textContent?.trim() === name)?.click();
      await flushPromises();
    },
  };
}
