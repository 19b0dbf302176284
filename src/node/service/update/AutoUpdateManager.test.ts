/*
 * Checks the update manager against a local update server: how simultaneous questions are merged,
 * how a forced version tried before is reported, and how answers are kept apart by product.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, expect, test, vi } from "vitest";
import { HttpRoad } from "@/common/node/HttpRoad";
import type { InvokeShell } from "@/node/lib/invoke";
import { AutoUpdateManager } from "@/node/service/update/AutoUpdateManager";
import { UpdateServer } from "../../../../standins/updates/UpdateServer";

const server = new UpdateServer();
afterAll(() => server.close());

test("windows that ask together share one request, and a version that was tried before is named", async () => {
  // The address goes into the environment before the manager is built and first asks.
  vi.stubEnv("NB_UPDATES", JSON.stringify(await server.listen(0, "")));
  const road = new HttpRoad({ getProxyConfig: async () => ({}) as never });
  const read = vi.spyOn(road, "read");
  // The cookie holds "9.0", the same version that is offered next, so the later answer has to name
  // it as tried.
  const invokeShell = (async (method: string) => (method === "mainService.getCookie" ? "9.0" : {})) as unknown as InvokeShell;
  const updates = new AutoUpdateManager(road, { session: { corpId: "1", vid: "2", vlUin: "3" } as never }, invokeShell);
  expect(await updates.getAutoUpdateInfo("nimbra")).toEqual({ force: false });

  server.offer({ kind: "full", version: "9.0", content: Buffer.from("new"), force: true });
  const program = { appVersion: "3.0.0", systemType: "7", halyxVersion: "3.1.0" };
  await sleep(1_001);
  const answers = await Promise.all([1, 2, 3].map(() => updates.debounceCheckoutForUpdate(program)));
  expect(answers[2]).toMatchObject({ force: true, updateInfo: { version: "9.0" } });
  // Counts from the creation of the spy, so the first question is included; three separate checks
  // would go beyond two.
  expect(read).toHaveBeenCalledTimes(2);
  expect(await updates.getAutoUpdateInfo("nimbra")).toMatchObject({ updateInfo: { hadTryToForceUpdateVersion: "9.0" } });

  server.offer({ kind: "full", version: "9.1", content: Buffer.from("newer"), force: true });
  // The earlier program named no product and is found under "nimbra", whose 9.0 must survive this
  // 9.1.
  await updates.debounceCheckoutForUpdate({ ...program, product: "blackboard" });
  expect(await updates.getAutoUpdateInfo("blackboard")).toMatchObject({ updateInfo: { version: "9.1" } });
  expect(await updates.getAutoUpdateInfo("nimbra")).toMatchObject({ updateInfo: { version: "9.0" } });
});
