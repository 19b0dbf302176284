/*
 * Tests the stream of events from the service to the windows, and what windows make of a service
 * that cannot be reached. The first test builds a small service in this process and opens plain
 * windows on it; it judges by the log lines that the pages send, gathered per page. The second
 * runs the whole application, hooks into the main window's own client through listen, and then
 * counts events there. It kills the service only after the window is known to hear it.
 */
import { once } from "node:events";
import { cp } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { Cleanup } from "@/common/cleanup";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import { entryFile } from "@/common/entryFile";
import { MsgType } from "@/common/ipc/MsgType";
import type { LogLine } from "@/common/logsink";
import { TestDesktop } from "@/desktop/chromium/testDesktop.fixture";
import { createHttpApp } from "@/node/app";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { createFindService } from "@/node/service/findService";
import { SseManager } from "@/node/service/sse/SseManager";
import { serviceOf, startForTest } from "./nimbra";

/** One more than the connections that a browser opens to one host. */
const windows = 7;
/** Busy machines open windows and start services slowly; only the outcome counts here. */
const patience = { timeout: 60_000 };

test("more windows than the browser has connections hear the service at the same time, and their calls still get through", async () => {
  const cleanup = new Cleanup();
  onTestFinished(() => cleanup.run());
  const hub = new SseManager(cleanup);
  const getCorpList = (): object => ({ targetUser: null, targetCorpList: [], currentCorpId: "" });
  // The pages call more than these two, but only what the test needs has an answer here.
  const services = { CorpManager: { getCorpList }, RoomManager: { getRoomListExceptTrashRoomForAuthResult: () => [] } };
  const invokes = new InvokeController(
    createFindService(services, () => ({})),
    "7",
  );
  const server = createServer(createHttpApp(invokes, new SseController(hub, () => "k&y"))).listen(0, "127.0.0.1");
  // The event may be over by now, and waiting for it then would never end.
  if (!server.listening) await once(server, "listening");
  cleanup.add(() => {
    server.close();
    // Closing the server only stops new connections. The event streams stay open by design and
    // would keep it alive, so they are ended too.
    server.closeAllConnections();
  });

  const fixture = await TestDesktop.start("");
  onTestFinished(() => fixture.close());
  await cp(fileURLToPath(new URL("../pages", entryFile("_"))), fixture.folder, { recursive: true });
  const { desktop } = fixture;
  // Port 0 above lets the system choose a free port, which the pages have to learn through
  // getConfig.
  const { port: NODE_SVR_PORT } = server.address() as AddressInfo;
  const base = { getConfig: () => ({ NODE_SVR_PORT }), getNodeServerState: () => {} };
  desktop.published.set("httpIpcToken", 7);
  desktop.published.setFunction("getStatesyncStore", () => "{}");
  desktop.published.setObject("BaseController", base, { getConfig: "call", getNodeServerState: "call" });
  desktop.published.setObject("mainProcessModule.loginAccount", { vlSkey: "k&y" }, { vlSkey: "value" });
  const halyx = { halyx_getHalyxLangConfig: () => "zh-CN" };
  desktop.published.setObject("mainProcessModule.appConnectionManager", halyx, { halyx_getHalyxLangConfig: "call" });
  // Counts pages, not lines: a window that logs the same text twice still counts once. The list is
  // declared below, which works because nothing calls this before then.
  const heard = (text: string): number => new Set(lines.filter(([, line]) => line.includes(text)).map(([page]) => page)).size;
  const lines: Array<readonly [page: number, line: string]> = [];
  desktop.channels.on(MsgType.MSG_LOGSINK, ({ page }, { msg }: LogLine) => void lines.push([page.id, msg.join(" ")]));

  // No load is awaited, so all seven windows compete for connections at once.
  for (let n = 0; n < windows; n++) void desktop.windows.create({ show: false }).page.load("http://nimbra.localhost/index.html");
  await expect.poll(() => heard("init sse success"), patience).toBe(windows);
  // The event is sent a single time, so all seven streams must stand before it goes out.
  hub.broadcast({ type: SSE_TYPE.MIGRATE_COMPLETE, data: { ret: 0 } });
  await expect.poll(() => heard("migrate_complete"), patience).toBe(windows);
  // The text is matched as a part of the line, so it also fits the longer
  // getRoomListExceptTrashRoomForAuthResult that is answered above.
  await expect.poll(() => heard("api method-RoomManager.getRoomList"), patience).toBe(windows);
  // The key has a character that addresses must escape, so the log is searched for both forms, k&y
  // as it is and k%26y as an address carries it.
  expect(lines.filter(([, line]) => line.includes("k&y") || line.includes("k%26y"))).toEqual([]);
});

/** The page's own client and its copy of the shared state, from the application that it has mounted. */
const listen = (page: Page): Promise<void> =>
  page.evaluate(() => {
    // This runs inside the page, where nothing of the test's scope exists. What later steps need
    // is put on the window, so that they can call it by name.
    const window = globalThis as any;
    const { provides } = window.document.querySelector("#app").__vue_app__._context;
    // The keys are symbols that only the page's own code holds, so they are looked up by their
    // description.
    const provided = (name: string) =>
      provides[Object.getOwnPropertySymbols(provides).find((symbol) => symbol.description === name)!];
    const { Sse, Api } = provided("platform");
    window.heard = 0;
    Sse.on("request_with_no_network", () => window.heard++);
    window.askServer = () => Api.getCorpList(() => {});
    window.askAtLength = () => Api.getCurRoomHiddenAnnounceDirectoryIds("x".repeat(100_000));
    const store = provided("store");
    window.isOnline = () => store.state.status.onLine;
    // Once true it stays true. The page may be offline for just a moment between two polls, and a
    // plain reading of the state would miss that.
    store.watch(window.isOnline, (isOnline: boolean) => (window.wasOffline ||= !isOnline));
  });

test("the main window hears the service, also after it was killed, and every window knows whether the server is reached", async (context) => {
  const { mainWindow, profile } = await startForTest(context);
  const heard = () => mainWindow.evaluate<number>("heard");
  /** Any answer of the server ends it, also one that nobody here has asked for. */
  const askOffline = async (): Promise<number> => {
    await mainWindow.evaluate("dispatchEvent(new Event('offline'))");
    await mainWindow.evaluate("askServer().catch(() => {})"); // the service may just be gone
    return heard();
  };
  await listen(mainWindow);
  expect(await mainWindow.evaluate("askAtLength()")).toEqual([]); // the browser has asked first whether it may
  await expect.poll(askOffline).toBeGreaterThan(0);
  await expect.poll(() => mainWindow.evaluate("wasOffline")).toBe(true);
  await expect.poll(() => mainWindow.evaluate("isOnline()")).toBe(true);

  // The count goes on from the first half of the test. If it stands at 3 here, only a fourth event
  // proves that the window hears a service again.
  const before = await heard();
  process.kill(await serviceOf(profile), "SIGKILL");
  await expect.poll(askOffline, patience).toBeGreaterThan(before);
});
