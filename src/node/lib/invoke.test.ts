import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { Channel } from "@/common/ipc/Channel";
import { toErrorRecord } from "@/common/ipc/errorRecord";
import { MsgType, type InvokeRequest, type InvokeResponse } from "@/common/ipc/MsgType";
import { createInvokeShell } from "@/node/lib/invoke";

/** A process channel whose other side is the test. What crosses it is JSON, as between processes. */
function openLink() {
  const link = new EventEmitter();
  const requests: InvokeRequest[] = [];
  const send = (message: object): boolean => {
    const { data } = JSON.parse(JSON.stringify(message)) as { data: InvokeRequest };
    return requests.push(data) > 0;
  };
  const answer = (data: InvokeResponse): unknown =>
    link.emit("message", JSON.parse(JSON.stringify({ type: MsgType.MSG_NODESVR_INVOKE_RESPONSE, data })));
  return { invoke: createInvokeShell(new Channel(Object.assign(link, { send }))), requests, answer };
}

test("answers find their calls in any order; a failure keeps its ret", async () => {
  const { invoke, requests, answer } = openLink();
  const first = invoke("mainService.getCookie", [{ name: "vl_uin" }], true);
  const second = invoke("mainService.getAutoLogin", [], true);
  const third = invoke("mainService.checkIsStandalongLogin", [], true);
  expect(requests.map(({ seq }) => seq)).toEqual([0, 1, 2]);

  answer({ seq: 9, result: "nobody's" });
  answer({ seq: 2, error: toErrorRecord(Object.assign(new Error("no host app"), { ret: -3 })) });
  answer({ seq: 1, result: false });
  answer({ seq: 0, result: "12" });
  expect([await first, await second]).toEqual(["12", false]);
  await expect(third).rejects.toMatchObject({ message: "no host app", ret: -3 });
});

test("without a wish for an answer the call has no number and is done at once", async () => {
  const { invoke, requests } = openLink();
  await invoke("mainService.openLoginWindow", [{ from: "test" }]);
  await invoke("mainService.statesyncCommit", ["account_update", { vid: (2n ** 63n) as never }]);
  expect(requests).toEqual([
    { method: "mainService.openLoginWindow", params: [{ from: "test" }] },
    { method: "mainService.statesyncCommit", params: ["account_update", { vid: "9223372036854775808" }] },
  ]);
});
