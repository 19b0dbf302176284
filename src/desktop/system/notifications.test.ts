/*
 * Runs Notifications against a bus of its own, started on a socket in a temporary folder. A second
 * client on that bus plays the desktop: it records what it is asked to show or take away, and
 * sends the signal of a click. The records go on through the file, so later numbers build on
 * earlier ones.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createClient, type ServingBus } from "@homebridge/dbus-native";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { Notifications } from "@/desktop/system/notifications";

const name = "org.freedesktop.Notifications";
const path = "/org/freedesktop/Notifications";
const folder = mkdtempSync(join(tmpdir(), "bus-"));
const address = `unix:path=${join(folder, "bus")}`;
/**
 * With --nofork the spawned process is the bus itself, so kill() in afterAll ends it.
 */
const system = spawn("dbus-daemon", ["--session", "--nofork", "--print-address", `--address=${address}`]);
let desktop: ServingBus;
const shown: Array<readonly unknown[]> = [];
const closed: number[] = [];

beforeAll(async () => {
  // The daemon prints its address when it is ready for clients; connecting before that could fail.
  await once(system.stdout, "data");
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  desktop = createClient({ busAddress: address });
  // push returns the new length, which goes back as the notification's id: the first gets 1, and
  // shown[id - 1] finds it again.
  desktop.setMethodCallHandler(path, name, "Notify", [(...values: readonly unknown[]) => shown.push(values), "u"]);
  desktop.setMethodCallHandler(path, name, "CloseNotification", [(id: number) => void closed.push(id), ""]);
  // Calls are addressed to this name, so no test may begin before the client holds it.
  await new Promise<void>((resolve) => desktop.requestName(name, 0, resolve));
});
afterAll(() => {
  desktop.connection.end();
  system.kill();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("a notification tells whether it was clicked, shows text as text, and gives way to the next one of its tag", async () => {
  const notifications = new Notifications();
  const clicked = notifications.notify({ title: "#dez", body: "<b>a</b> & c:\\new\0", tag: "1" });
  await vi.waitFor(() => expect(shown).toHaveLength(1));
  // Positions 3 to 5 are heading, text and actions. The text is escaped and has lost its null
  // character, while the backslash stays.
  expect(shown[0]?.slice(3, 6)).toEqual(["#dez", "&lt;b&gt;a&lt;/b&gt; &amp; c:\\new", ["default", "Nimbra"]]);
  desktop.sendSignal(path, name, "ActionInvoked", "us", [1, "default"]);
  expect(await clicked).toBe(true);

  const older = notifications.notify({ title: "#dez", body: "older", tag: "1" }); // not shown yet when the next one comes
  // Aborts the older one while that has no id yet. Its removal therefore waits until the desktop
  // has answered with one, and only then is CloseNotification sent.
  const newer = notifications.notify({ title: "#dez", body: "newer", tag: "1" });
  expect(await older).toBe(false);
  await vi.waitFor(() => expect(shown).toHaveLength(3));
  // Compared by text and not by id: the two calls use separate connections, so either may be shown
  // first.
  const taken = (): unknown => closed.map((id) => shown[id - 1]?.[4]);
  await vi.waitFor(() => expect(taken()).toEqual(["older"]));
  notifications.close();
  expect(await newer).toBe(false);
  await vi.waitFor(() => expect(taken()).toEqual(["older", "newer"]));
});

test("without a desktop that shows notifications there is a failure", async () => {
  // No socket exists at this path. The promise must reject here, since false would mean a
  // notification that was shown and not clicked.
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${join(folder, "none")}`);
  await expect(new Notifications().notify({ title: "#dez", body: "a", tag: "1" })).rejects.toThrow("ENOENT");
});
