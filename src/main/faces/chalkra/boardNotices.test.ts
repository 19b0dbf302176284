import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BoardListEntry } from "@/common/contract/boardServices";
import type { ShellGlobals } from "@/common/contract/shellModules";
import { boardPath } from "@/common/wire/boards";
import { openMainWindow } from "@/main/scriptedShell.fixture";
import { textContent } from "../../../../standins/boards/content";
import { DriveClient, LinkClient } from "../../../../standins/clients.fixture";
import { startStandins } from "../../../../standins";

test("the boards' page hears its server on one connection after the other, also while its window is hidden", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-board-notices-"));
  const standins = await startStandins({ profile: folder });
  onTestFinished(async () => {
    await standins.close();
    rmSync(folder, { recursive: true });
  });
  const link = await LinkClient.open(standins.file);
  const drive = await DriveClient.signIn(link);
  link.close();
  const vid = drive.cookies["nimbra_uin"] ?? "";
  const { nimbra_admin_port: port, cacert_path: cacertPath } = drive.server;
  const server = { url: `https://127.0.0.1:${port}`, host: "127.0.0.1", cacertPath };
  const { desktop, window } = await openMainWindow({
    stored: { ...drive.cookies, vl_uin: vid, corpId: String(standins.company.id), vid },
    service: { "RestManager.getAdminServerConfigExport": async () => server, "ProxySettingManager.get": async () => ({}) },
  });
  const modules = desktop.pageOf(window).bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  await modules.ChalkraWindowController.openMainWindow();
  const board = desktop.windows.all().find(({ page }) => page.url().endsWith("/blackboard.html"))!;
  const page = desktop.pageOf(board);
  const told = (name: string): unknown[] => page.sent.filter(({ channel }) => channel === name).map(({ args }) => args[0]);
  // The message carries no argument, so `told` yields one undefined for each connection and only
  // their number counts.
  const connections = () => told("blackboard_ws_connected").length;
  await vi.waitFor(() => expect(connections()).toBe(1));

  // The first connection has been waited for, so the step from 1 to 2 belongs to this request.
  page.bridge.send("blackboard_reconnect");
  await vi.waitFor(() => expect(connections()).toBe(2));

  // Closing hides this window and keeps its page, so the notice below can still arrive there.
  board.close();
  const { list } = await drive.ask<{ list: BoardListEntry[] }>(boardPath("getBlackboardList"), {});
  const blackid = list[0]?.info.blackboard_id;
  const { postid } = await drive.ask<{ postid: string }>(boardPath("createBlackBoardPost"), {
    blackid,
    appinfo: "1",
    post_json: textContent("你好"),
  });
  await vi.waitFor(() => expect(told("receiveBlackboardNoticeInfo")).toHaveLength(1));
  const [push] = told("receiveBlackboardNoticeInfo") as [{ "blackboard-message": string }];
  // The push wraps JSON text in base64, and only its `msg` part is compared.
  const { msg } = JSON.parse(Buffer.from(push["blackboard-message"], "base64").toString()) as { msg: object };
  expect(msg).toEqual({ type: 2, blackid, postid });
});
