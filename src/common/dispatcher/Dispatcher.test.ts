import { expect, test } from "vitest";
import { Dispatcher } from "@/common/dispatcher/Dispatcher";

test("callbacks run in their order, after those they wait for", () => {
  const dispatcher = new Dispatcher<string>();
  const heard: string[] = [];
  const first = dispatcher.register((text) => {
    dispatcher.waitFor(["ID_3"]);
    heard.push(`first ${text}`);
  });
  const second = dispatcher.register((text) => void heard.push(`second ${text}`));
  const third = dispatcher.register((text) => void heard.push(`third ${text}`));
  expect([first, second, third]).toEqual(["ID_1", "ID_2", "ID_3"]);
  dispatcher.dispatch("a");
  dispatcher.unregister(second);
  dispatcher.dispatch("b");
  expect(heard).toEqual(["third a", "first a", "second a", "third b", "first b"]);
});

const misuses = [
  { name: "a dispatch within one", run: (it: Dispatcher<string>) => it.dispatch("b"), want: "Cannot dispatch in the middle" },
  { name: "waiting for oneself", run: (it: Dispatcher<string>) => it.waitFor(["ID_1"]), want: "Circular dependency" },
  { name: "waiting for nobody", run: (it: Dispatcher<string>) => it.waitFor(["ID_9"]), want: "`ID_9` does not map" },
];
test.each(misuses)("$name fails, and the next dispatch goes on", ({ run, want }) => {
  const dispatcher = new Dispatcher<string>();
  dispatcher.register((text) => text === "a" && run(dispatcher));
  expect(() => dispatcher.dispatch("a")).toThrow(want);
  expect(dispatcher.isDispatching()).toBe(false);
  dispatcher.dispatch("fine");
});
