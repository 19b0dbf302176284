/*
 * Opens the whole main window over a fake service and checks what the member sees: the names in
 * the left bar, the name of the open place, notes of failure, and focus. serviceWith takes a
 * function that gets isLocal, so a test can answer differently for the stored list and the
 * server's. later gives a promise that the test settles by hand, which fixes the order of answers.
 * flushPromises or a poll has to come before the next look, because the window takes up answers
 * asynchronously.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { SpaceInfo } from "@/common/contract/roomManager";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { later, mine, openMainWindow, serviceWith, space } from "@/renderer/pages/index/mainWindow.fixture";

test("the stored spaces show at once, the server's take their place, quick access first", async () => {
  // Held back, so that the first look can only see the stored list.
  const server = later<readonly SpaceInfo[]>();
  const { names, openName, root } = await openMainWindow(
    serviceWith((isLocal) => (isLocal ? [space("a", { pos: 1 }), mine] : server.promise)),
  );
  expect(names()).toEqual(["最近浏览", "我的文件", "空间 a"]);
  expect(openName()).toBe("我的文件");

  // The answer is out of order on purpose. "top" has a top_pos and goes to the first group,
  // "early" (pos 9) comes before "late" (pos 10), and neither the space of type 3 nor "s.8.t" may
  // show.
  const trash = space("trash", { type: 3 });
  const everyone = space("s.8.t");
  const [late, early, top] = [space("late", { pos: 10 }), space("early", { pos: 9 }), space("top", { top_pos: 1 })];
  server.resolve([late, trash, everyone, early, mine, top]);
  await flushPromises();
  expect(names()).toEqual(["最近浏览", "我的文件", "空间 top", "空间 early", "空间 late"]);
  expect([...root.querySelectorAll("h2")].map((title) => title.textContent)).toEqual(["快速访问", "共享空间"]);
});

test("a change of space drops what the old one waits for, not the server's list, and the list leaves the choice alone", async () => {
  const server = later<readonly SpaceInfo[]>();
  const { names, openName, click, platform } = await openMainWindow((method, args) => {
    // These calls never settle by themselves, so an answer to one can only come from the change of
    // space.
    if (method.startsWith("RestManager.")) return new Promise(() => {});
    return serviceWith((isLocal) => (isLocal ? [mine, space("a")] : server.promise))(method, args);
  });
  const waiting = platform.invoke("RestManager.getAdminServerConfigBashUrl");
  await click("空间 a");
  // Dropped means settled with undefined: the caller neither hangs nor has to catch an error.
  expect(await waiting).toBeUndefined();

  // The list was asked for before the click as well, yet its answer still counts: "b" comes in,
  // and "a" stays open.
  server.resolve([mine, space("a"), space("b")]);
  await flushPromises();
  expect(names()).toContain("空间 b");
  expect(openName()).toBe("空间 a");
});

test("a space that is gone gives way to the recent files", async () => {
  // The arrow function below reads this variable at each call, so a new value is what the next
  // request gets.
  let spaces = [mine, space("a")];
  const { openName, click, bridge } = await openMainWindow(serviceWith(() => spaces));
  await click("空间 a");
  spaces = [mine];
  // A restart makes the window ask for the list again. The open "a" is missing from the new one.
  bridge.emit("node_svr_restart");
  await flushPromises();
  expect(openName()).toBe("最近浏览");
});

test("a space that gets another name while it is open has it above its files, too", async () => {
  const spaces = serviceWith(() => [mine, space("a")]);
  const { openName, click, store } = await openMainWindow((method, args) => {
    const answer = spaces(method, args);
    // The fake goes on calling the space "空间 a" in the path of each listing, so "预算" can only come
    // from the commit to the store.
    const parentSegments = [{ topId: "a", folderid: "a", name: "空间 a" }];
    return method.startsWith("FileListFetcher.listFileInDir") ? { ...(answer as object), parentSegments } : answer;
  });
  await click("空间 a");
  expect(openName()).toBe("空间 a");
  store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId: "a", attrs: { name: "预算" } } });
  await flushPromises();
  expect(openName()).toBe("预算");
});

test("a service that starts anew is asked once it is ready", async () => {
  const ready = later<void>();
  const getNodeServerState = () => ready.promise;
  const getConfig = async () => ({ NODE_SVR_PORT: 1, NODE_GRPC_MIN_PROT: 2, NODE_GRPC_MAX_PROT: 3 });
  const asked: string[] = [];
  const service = serviceWith(() => [mine]);
  // The comma drops the length that push returns: the name is noted, and the service's answer is
  // handed on.
  const { names } = await openMainWindow((method, args) => (asked.push(method), service(method, args)), {
    globals: { BaseController: { getConfig, getNodeServerState } },
  });
  // Before the service is ready not even the stored spaces are asked for, and only the entry that
  // needs no list is there.
  expect([asked, names()]).toEqual([[], ["最近浏览"]]);

  ready.resolve();
  await flushPromises();
  expect(names()).toEqual(["最近浏览", "我的文件"]);
});

test("a dead service is said in the middle of an empty window, and forgotten when it is back", async () => {
  let isDead = true;
  const { root, names, bridge } = await openMainWindow((method, args) => {
    // Chromium's fetch rejects with this error when it gets no connection. The tests below throw
    // the number -1 instead, for a service that is there but reports a failure.
    if (isDead) throw new TypeError("Failed to fetch");
    return serviceWith(() => [mine])(method, args);
  });
  expect(root.querySelector("[role=alert]")?.textContent).toContain("连接失败");

  isDead = false;
  bridge.emit("node_svr_restart");
  await flushPromises();
  expect(root.querySelector("[role=alert]")).toBeNull();
  expect(names()).toContain("我的文件");
});

test("a server out of reach leaves the stored spaces, with a way to ask again", async () => {
  let isReachable = false;
  const { root, names, click } = await openMainWindow(
    serviceWith((isLocal) => {
      // Stored and reachable both pass. Only a request to the server while it is out of reach gets
      // to the throw, so the window has "mine" from the store and a failure beside it.
      if (isLocal || isReachable) return isReachable ? [mine, space("new")] : [mine];
      throw -1;
    }),
  );
  expect(names()).toEqual(["最近浏览", "我的文件"]);
  // A status and not an alert, since the stored spaces are still there to work with.
  expect(root.querySelector("[role=status]")?.textContent).toContain("连接失败");

  isReachable = true;
  await click("重试");
  expect(root.querySelector("[role=status]")).toBeNull();
  expect(names()).toContain("空间 new");
});

test("without companies and spaces the window still comes to rest", async () => {
  // The member is null, the list of companies is empty, and other calls get an empty array: the
  // window must get by without any of them.
  const { root, openName } = await openMainWindow((method) =>
    method === "CorpManager.getCorpList" ? { targetUser: null, targetCorpList: [], currentCorpId: "" } : [],
  );
  expect(root.textContent).toContain("暂无共享空间");
  expect(openName()).toBe("最近浏览");
});

test("arrow keys walk through all groups from the one entry that the tab key reaches", async () => {
  const { root } = await openMainWindow(serviceWith(() => [mine, space("top", { top_pos: 1 }), space("a")]));
  // Only one entry has tabindex 0, so the tab key passes the list in one step and the arrows do
  // the rest.
  const tabStops = [...root.querySelectorAll<HTMLElement>("nav button[tabindex='0']")];
  expect(tabStops.map((entry) => entry.id)).toEqual(["personalSpace"]);

  const press = (key: string): string | undefined => {
    // The event goes to whatever has the focus and bubbles, so a handler on an element around the
    // entries hears it, too. The id returned is that of the entry focused afterwards.
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    return document.activeElement?.id;
  };
  tabStops[0]?.focus();
  // From personalSpace two steps down reach the last entry, and the third stays there. Home goes
  // to the first, where ArrowUp stays as well: the walk crosses groups but does not wrap.
  expect(["ArrowDown", "ArrowDown", "ArrowDown", "Home", "ArrowUp", "End"].map(press)).toEqual([
    "commonSpaceItem0",
    "commonSpaceItem1",
    "commonSpaceItem1",
    "recentSpace",
    "recentSpace",
    "commonSpaceItem1",
  ]);
});

test("after a breakdown of the server a folder knows again what the member may do there", async () => {
  let isDown = true;
  const folder = { file_id: "a_d1", role_info_simple_json: { allow_operations: [12, 13] } };
  const spaces = serviceWith(() => [mine, space("a")]);
  const { bridge, click, root } = await openMainWindow((method, args) => {
    // Of the listings only those with false as third argument fail, together with the rights.
    // Other calls are answered, so the window opens and can go to the folder.
    if (isDown && (method === "FileAuthManager.getFileRoleInfo" || (method.startsWith("FileList") && args[2] === false)))
      throw -1;
    if (method === "FileAuthManager.getFileRoleInfo") return [folder];
    const parentSegments = [{ topId: "a", folderid: "a_d1", name: "合同" }];
    return method.startsWith("FileListFetcher.listFileInDir") ? { fileList: [], parentSegments, ret: 0 } : spaces(method, args);
  });
  bridge.emit("jumpToFilePosByOtherWindow", { topId: "a", id: "a_d1" });
  // A missing button gives undefined, which is not false, so it counts as "can't create", just
  // like a disabled one.
  const canCreate = () =>
    [...root.querySelectorAll("button")].find((one) => one.textContent?.trim() === "新建")?.disabled === false;
  await expect.poll(() => root.textContent).toContain("内容加载失败");
  await new Promise((resolve) => setTimeout(resolve, 500)); // the rights have failed, too
  expect(canCreate()).toBe(false);
  isDown = false;
  await click("重试");
  // The listing alone would not do: the button comes alive only when the rights have been asked
  // for again, too.
  await expect.poll(canCreate).toBe(true);
});

test("a folder that a member is opening while the local service starts anew is the one that shows", async () => {
  const folder = storedRow("1", { file_id: "a_d1", space_id: "a", father_id: "a", file_type: 1 });
  const spaces = serviceWith(() => [mine, space("a")]);
  let isAway = false;
  const { bridge, click, root, openName } = await openMainWindow((method, args) => {
    if (!method.startsWith("FileListFetcher.listFileInDir")) return spaces(method, args);
    // The listing of the folder hangs for good, like a call whose service has gone. Only a new
    // request after the restart can show it.
    if (isAway) return new Promise(() => {});
    // Each place is named after its id, so the open name tells which listing was taken: "a_d1" and
    // not "a".
    const parentSegments = [{ topId: "a", folderid: args[1], name: args[1] }];
    return { fileList: args[1] === "a" ? [folder] : [], parentSegments, ret: 0 };
  });
  await click("空间 a");
  isAway = true;
  root.querySelector("[data-name]")?.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  await flushPromises();
  isAway = false;
  bridge.emit("node_svr_restart");
  await expect.poll(openName).toBe("a_d1");
});
