import { once } from "node:events";
import { cp } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { Cleanup } from "@/common/cleanup";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import { entryFile } from "@/common/entryFile";
import { MsgType } from "@/common/ipc/MsgType";
import type { LogLine } from "@/common/logsink";
import { TestDesktop } from "@/desktop/chromium/testDesktop";
import { createHttpApp } from "@/node/app";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { SseManager } from "@/node/service/sse/SseManager";

const windows = 10;

test("ten windows hear the service at the same time, and their calls still get through", async () => {
  const cleanup = new Cleanup();
  onTestFinished(() => cleanup.run());
  const hub = new SseManager(cleanup);
  const getCorpList = (): object => ({ targetUser: null, targetCorpList: [], currentCorpId: "" });
  const services = { CorpManager: { getCorpList }, RoomManager: { getRoomListExceptTrashRoomForAuthResult: () => [] } };
  const server = createHttpApp(new InvokeController(services, "7"), new SseController(hub, () => "k&y")).listen(0, "127.0.0.1");
  if (!server.listening) await once(server, "listening");
  cleanup.add(() => {
    server.close();
    server.closeAllConnections();
  });

  const fixture = await TestDesktop.start("");
  onTestFinished(() => fixture.close());
  await cp(fileURLToPath(new URL("../pages", entryFile("_"))), fixture.folder, { recursive: true });
  const { desktop } = fixture;
  const { port: NODE_SVR_PORT } = server.address() as AddressInfo;
  const base = { getConfig: () => ({ NODE_SVR_PORT }), getNodeServerState: () => {} };
  desktop.published.set("httpIpcToken", 7);
  desktop.published.setFunction("getStatesyncStore", () => "{}");
  desktop.published.setObject("BaseController", base, { getConfig: "call", getNodeServerState: "call" });
  desktop.published.setObject("mainProcessModule.loginAccount", { vlSkey: "k&y" }, { vlSkey: "value" });
  const halyx = { halyx_getHalyxLangConfig: () => "zh-CN" };
  desktop.published.setObject("mainProcessModule.appConnectionManager", halyx, { halyx_getHalyxLangConfig: "call" });
  const heard = (text: string): number => new Set(lines.filter(([, line]) => line.includes(text)).map(([page]) => page)).size;
  const lines: Array<readonly [page: number, line: string]> = [];
  desktop.channels.on(MsgType.MSG_LOGSINK, ({ page }, { msg }: LogLine) => void lines.push([page.id, msg.join(" ")]));

  for (let n = 0; n < windows; n++) void desktop.windows.create({ show: false }).page.load("http://nimbra.localhost/index.html");
  await expect.poll(() => heard("init sse success"), { timeout: 20_000 }).toBe(windows);
  hub.broadcast({ type: SSE_TYPE.MIGRATE_COMPLETE, data: { ret: 0 } });
  await expect.poll(() => heard("migrate_complete"), { timeout: 10_000 }).toBe(windows);
  await expect.poll(() => heard("api method-RoomManager.getRoomList"), { timeout: 10_000 }).toBe(windows);
  expect(lines.filter(([, line]) => line.includes("k&y") || line.includes("k%26y"))).toEqual([]);
});
