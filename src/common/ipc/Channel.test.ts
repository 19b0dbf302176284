/*
 * Plain event emitters stand in for two child processes, to show that handlers outlive a change of
 * child and that only well-formed messages reach them.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { Channel } from "@/common/ipc/Channel";
import { MsgType } from "@/common/ipc/MsgType";

test("the channel moves to a new child and keeps its handlers", () => {
  const [old, next] = [new EventEmitter(), new EventEmitter()];
  const heard: unknown[] = [];
  const channel = new Channel(old);
  const removed = (): void => void heard.push("removed handler");
  channel.on(MsgType.MSG_LOGSINK, removed);
  channel.on(MsgType.MSG_LOGSINK, (data) => void heard.push(data));
  channel.off(MsgType.MSG_LOGSINK, removed);

  channel.reconnect(next);
  // `reconnect` has taken the channel's listener off this child, so nothing is heard.
  old.emit("message", { type: MsgType.MSG_LOGSINK, data: "from the old child" });
  // The first three lack a record or a type and are dropped without an error; only the 1 arrives.
  for (const message of [null, "text", { data: "no type" }, { type: MsgType.MSG_LOGSINK, data: 1 }])
    next.emit("message", message);
  channel.disconnect();
  next.emit("message", { type: MsgType.MSG_LOGSINK, data: 2 });
  expect(heard).toEqual([1]);
});
