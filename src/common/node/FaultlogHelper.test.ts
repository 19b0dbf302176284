/*
 * Drives fault reports from the helper through the client and an HttpRoad to a local report
 * server, whose journal then shows what has left the process. One test makes two starts in turn,
 * because the reporter and its queue of early reports belong to the module and outlive each start.
 * Its steps therefore depend on their order.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { lumiq } from "@/common/lumiq";
import { HttpRoad } from "@/common/node/HttpRoad";
import type { Preference } from "@/common/node/Preference";
import { Proxy } from "@/common/node/Proxy";
import { Journal } from "../../../standins/journal";
import { ReportServer } from "../../../standins/reports/reportServer";

type Sent = { readonly project: string; readonly event: Readonly<Record<string, any>> };

test("failures name the member after a sign-in, even those before any start; secrets and the program's folder stay here", async () => {
  const journal = new Journal();
  const server = new ReportServer(journal);
  process.env["NB_REPORTS"] = JSON.stringify(await server.listen(0));
  onTestFinished(async () => {
    delete process.env["NB_REPORTS"];
    await server.close();
  });
  const usage = vi.fn();
  lumiq.setReport(usage);
  const preference = { get: async () => "device", set: async () => {} } as unknown as Preference;
  const needs = { preference, road: new HttpRoad(new Proxy(async () => ({}))) };
  // Nobody can await a report, so this polls the journal until exactly `count` faults are there.
  const arrivals = async (count: number): Promise<readonly Sent[]> => {
    await vi.waitFor(() => expect(journal.find({ name: "fault" })).toHaveLength(count));
    return journal.find({ name: "fault" }).map(({ sent }) => sent as Sent);
  };

  // No reporter exists yet, so `tell` queues this one, and `setReporter` passes it on during the
  // start below.
  FaultlogHelper.captureMessage("too early");
  await FaultlogHelper.startForNodeProcess(needs);
  expect((await arrivals(1))[0]).toMatchObject({
    project: "1831",
    event: { message: "too early", user: { id: "device" }, extra: { vlUin: "1", vid: "1" } },
  });
  expect(usage).not.toHaveBeenCalled(); // it counts exceptions

  await FaultlogHelper.startForMainProcess(needs, "17", "4", `${import.meta.dirname}/`);
  FaultlogHelper.addBreadcrumb("before, ticket=0123456789abcdef");
  const cause = new Error("refused, ticket: 0123456789abcdef");
  FaultlogHelper.captureException(new Error("it broke, skey: 0123456789abcdef", { cause }));
  const { project, event } = (await arrivals(2))[1] as Sent;
  expect([project, event["extra"]]).toEqual(["2337", expect.objectContaining({ vlUin: "17", vid: "4" })]);
  // A cause stands before the error that carries it, so the last value is the error captured here.
  const exception = event["exception"].values.at(-1);
  expect(event["exception"].values.map(({ value }: { value: string }) => value)).toEqual([
    "refused, ticket: ***",
    "it broke, skey: ***",
  ]);
  expect(event["contexts"].os).toHaveProperty("name");
  expect(exception.stacktrace.frames.at(-1).filename).toBe("app://FaultlogHelper.test.ts");
  expect(event["breadcrumbs"]).toMatchObject([{ message: "before, ticket=***" }]);
  expect(usage.mock.calls).toEqual([["faultlog_capture_rp_error", { processType: "Main" }]]);
  expect(journal.find({}).filter(({ refusal }) => refusal)).toEqual([]);
});
