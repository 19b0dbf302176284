/*
 * Declares a small class, decorates its methods as a caller would, and checks what the built
 * object does with calls. The decorations run once at load and stay on the methods for both tests,
 * while the roads are static state that is emptied after each test.
 */
import { afterEach, expect, test } from "vitest";
import { BaseAnotaionForFunction, BaseAnotaionForParam, Plexo, type Metadata } from "./index";

class Declaration {
  tell(this: void, ..._args: unknown[]): unknown {
    return undefined;
  }
  ask(this: void, ..._args: unknown[]): unknown {
    return undefined;
  }
}
const add = (metadata: Metadata) => BaseAnotaionForFunction(() => metadata);
const { tell, ask } = Declaration.prototype;
add({ name: "tell", type: "type_ipc_send" })(tell, "tell");
add({ name: "ask", type: "addon", data: { number: { size: 1 } } })(ask, "ask");
// Merges with the `data` already there, giving `{ number: { size: 1 }, str: { path: 0 } }`, so
// `ask("/a", 5)` yields path "/a" and size 5.
BaseAnotaionForParam((_method, _name, index) => ({ data: { str: { path: index } } }))(ask, "ask", 0);

afterEach(() => Plexo.init({}));

test("calls take the road that their declaration names", () => {
  const sent: unknown[] = [];
  Plexo.init({
    channel: { send: (...message) => sent.push(message) },
    addonInvoke: (name, record) => ({ name, record }),
  });
  const built = Plexo.builder().create(new Declaration());
  expect(built.tell(1, 2)).toBeUndefined();
  expect(sent).toEqual([["tell", 1, 2]]);
  expect(built.ask("/a", 5)).toEqual({ name: "nimbra/ask", record: { path: "/a", size: 5 } });
});

test("decorations that contradict each other fail where they are declared", () => {
  expect(() => add({ data: "text" as never })(ask, "ask")).toThrow("Already has value for data");
  expect(() => add({})("no method" as never, "")).toThrow("anotaionForFunction error");
});
