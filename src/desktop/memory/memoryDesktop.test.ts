/*
 * Checks the promises of the memory desktop that other tests lean on: when window events are
 * heard, in which order messages arrive, and what an outside page may reach. Each test builds its
 * own desktop, so no state passes between them.
 */
import { expect, test } from "vitest";
import { createMemoryDesktop } from "@/desktop/memory";
import type { AppWindow } from "@/desktop/types";

const ownPage = "http://nimbra.localhost/index.html";

test("nothing is reported before the creator of a window has had its turn", async () => {
  const desktop = createMemoryDesktop();
  const seen: string[] = [];
  const window = desktop.windows.create({ show: true });
  void window.page.load(ownPage);
  await Promise.resolve(); // an opener that is itself asynchronous
  window.page.on("domReady", () => seen.push("domReady"));
  for (const name of ["show", "focus", "readyToShow", "closed"] as const) window.on(name, () => seen.push(name));
  window.on("close", () => seen.push("close"));
  await desktop.settled();
  // Not followed by a wait: `close` and `closed` must both be heard before this call returns.
  window.close();
  // `domReady` precedes `readyToShow` because the load queues the first paint after it.
  expect(seen).toEqual(["focus", "show", "domReady", "readyToShow", "close", "closed"]);
  expect(desktop.faults).toEqual([]);
});

test("a page's messages are handled in order, and all of them before its blocking call", async () => {
  const desktop = createMemoryDesktop();
  const heard: unknown[] = [];
  desktop.channels.on("commit", (_from, value: number) => heard.push(value));
  desktop.channels.handleSync("read", () => heard.length);
  const window = desktop.windows.create({});
  await window.page.load(ownPage);
  const { bridge } = desktop.pageOf(window);
  bridge.send("commit", 1);
  bridge.send("commit", 2);
  // No turn has passed since the two sends, so the answer 2 shows that the blocking call handled
  // them itself.
  expect(bridge.sendSync("read")).toBe(2);
  bridge.send("commit", 3);
  await desktop.settled();
  // The turns queued for the first two messages still run, and must not deliver them again.
  expect(heard).toEqual([1, 2, 3]);
});

test("an outside page reaches only the channels that admit it, and published objects only by their listed members", async () => {
  const desktop = createMemoryDesktop();
  desktop.channels.handle("secret", () => "own pages only");
  desktop.channels.handle(
    "greet",
    (_from, name: string) => `hello ${name}`,
    (from) => from.frameUrl.startsWith("https://docs."),
  );
  const controller = {
    key: "private",
    opened: [] as AppWindow[],
    // Uses `this`, so the published call has to run on the controller itself.
    open() {
      this.opened.push(desktop.windows.create({}));
      return this.opened[0];
    },
  };
  desktop.published.setObject("controllers.main", controller, { open: "call" });

  const outside = desktop.windows.create({});
  await outside.page.load("https://docs.example.com/");
  // A channel without a rule of its own admits own pages only.
  await expect(desktop.pageOf(outside).bridge.invoke("secret")).rejects.toThrow("nobody answers");
  await expect(desktop.pageOf(outside).bridge.invoke("greet", "you")).resolves.toBe("hello you");

  const own = desktop.windows.create({});
  await own.page.load(ownPage);
  const { main } = desktop.pageOf(own).bridge.getGlobal("controllers") as { main: Record<string, () => Promise<{ id: number }>> };
  // `key` and `opened` are not listed, so the page does not see them.
  expect(Object.keys(main)).toEqual(["open"]);
  // The window comes back as a reference carrying the same id.
  expect((await main.open?.())?.id).toBe(controller.opened[0]?.id);
});
