import { beforeEach, expect, test, vi } from "vitest";
import type { ClientReport } from "@/common/wire/reports";
import { ReportManager } from "@/node/service/reporter/ReportManager";
import { HttpError } from "@/node/service/rest/HttpError";

const pauses: Array<() => void> = [];
vi.mock("node:timers/promises", () => ({ setTimeout: () => new Promise<void>((resolve) => pauses.push(resolve)) }));

/** Lets the pause end that the manager makes. */
const goOn = async (): Promise<void> => {
  await vi.waitFor(() => expect(pauses).toHaveLength(1));
  pauses.shift()?.();
  await new Promise(setImmediate);
};

const state = { vid: "7", isOffline: false, isBroken: false };
const sent: ClientReport[][] = [];
let reports: ReportManager;
beforeEach(() => {
  Object.assign(state, { vid: "7", isOffline: false, isBroken: false });
  pauses.length = sent.length = 0;
  const post = async (path: string, { items }: Readonly<Record<string, unknown>>) => {
    sent.push(JSON.parse(items as string) as ClientReport[]);
    if (!state.isBroken) return { body: {} };
    // As the drive service's client does.
    reports.oss({ itemname: "network_request_error", JsonVal: JSON.stringify({ cgi: `/cgi-bin/${path}` }) });
    throw new HttpError("no connection", { url: path, code: "ECONNREFUSED" });
  };
  reports = new ReportManager(
    () => ({ post }),
    () => state.vid,
    () => state.isOffline,
  );
});

test("before a sign-in only what needs none is sent; the rest follows with the first report after it", async () => {
  state.vid = "";
  reports.oss({ itemname: "launch", JsonVal: '{"ticket":"0123456789abcdef","n":1}' }, { biz: "local_lumiq" });
  reports.moniterNoAuth({ sublogid: 3 });
  await goOn();
  await goOn();
  expect(sent.map((batch) => batch.map(({ kind }) => kind))).toEqual([["moniterNoAuth"]]);
  state.vid = "7";
  reports.moniter({ sublogid: 4 });
  await goOn();
  expect(sent[1]?.map(({ record }) => record)).toEqual([
    { itemname: "launch", JsonVal: '{"ticket":"***","n":1}' },
    { sublogid: 4 },
  ]);
});

test("what one member did is not sent as another's", async () => {
  reports.moniter({ sublogid: 1 });
  state.vid = "8";
  reports.moniter({ sublogid: 2 });
  await goOn();
  await goOn();
  state.vid = "7";
  reports.moniter({ sublogid: 3 });
  await goOn();
  expect(sent.map((batch) => batch.map(({ record }) => record))).toEqual([[{ sublogid: 2 }], [{ sublogid: 1 }, { sublogid: 3 }]]);
});

test("a report that finds no server is tried once more, then dropped, and does not report itself", async () => {
  state.isBroken = true;
  reports.moniter({ sublogid: 1 });
  await goOn();
  await goOn();
  await goOn();
  expect(sent).toHaveLength(2);
  expect(sent[1]).toEqual(sent[0]);
  expect(pauses).toEqual([]);
});

test("without a network nothing is tried, and not everything is kept", async () => {
  state.isOffline = true;
  for (let n = 0; n < 1100; n++) reports.moniter({ sublogid: n });
  await goOn();
  expect(sent).toEqual([]);
  state.isOffline = false;
  reports.moniter({ sublogid: 1100 });
  await goOn();
  expect(sent[0]?.[0]?.record).toEqual({ sublogid: 101 });
});
