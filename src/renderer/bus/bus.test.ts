import { expect, test } from "vitest";
import { createApp, effectScope } from "vue";
import { busKey, createBus, useBus } from "@/renderer/bus/bus";

test("what a component listens to ends with it, and the others go on hearing", () => {
  const bus = createBus();
  const app = createApp({}).provide(busKey, bus);
  const heard: string[] = [];
  const [first, second] = ["first", "second"].map((name) => {
    const scope = effectScope();
    app.runWithContext(() => scope.run(() => useBus().on("mouseleave", (id) => heard.push(`${name} ${id}`))));
    return scope;
  });

  bus.emit("mouseleave", "a");
  first?.stop();
  bus.emit("mouseleave", "b");
  second?.stop();
  bus.emit("mouseleave", "c");
  expect(heard).toEqual(["first a", "second a", "second b"]);
});
