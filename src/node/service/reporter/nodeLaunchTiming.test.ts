import { beforeEach, expect, test, vi } from "vitest";
import { lumiq } from "@/common/lumiq";
import { launchTimes } from "@/node/lib/launchTimes";
import { dumpNimbraLaunchDetail } from "@/node/service/reporter/nodeLaunchTiming";

const report = vi.fn();
beforeEach(() => {
  report.mockClear();
  lumiq.setReport(report);
  Object.assign(launchTimes, {
    shellStartTime: 1000,
    forkStartTime: 1100,
    nodeProcessStartTime: 1300,
    nodeProcessFinishInitTime: 1700,
    nodeHttpServerStartTime: 1800,
  });
});

const launch = { fetchEnd: 2500, isFromStore: false, isAfterLogin: false, isAutoOpen: true, isAfterAutoLogin: false };

test("each step of a launch is reported with its own time", () => {
  dumpNimbraLaunchDetail(launch);
  const times = Object.fromEntries(report.mock.calls.map(([name, { commonValue }]) => [name, commonValue]));
  expect(times).toEqual({
    node_launch_timing_fork: 200,
    node_launch_timing_init_node: 400,
    node_launch_timing_init_httpserver: 500,
    node_launch_timing_fetch_roomlist: 800,
    node_launch_timing_prepare_data_total: 1400,
    node_launch_timing_total_from_launch: 1500,
    node_launch_timing_total_from_launch_isNotLaunchAfterAutoLogin: 1500,
    node_launch_timing_total_from_launch_isAutoLaunchOnSystemOpen: 1500,
  });
});

const others = [
  { name: "a minute is still a launch", change: { fetchEnd: 61_000 }, events: 8 },
  { name: "more is not", change: { fetchEnd: 61_001 }, events: 0 },
  { name: "the member's sign-in lay between", change: { isAfterLogin: true }, events: 0 },
];
test.each(others)("$name", ({ change, events }) => {
  dumpNimbraLaunchDetail({ ...launch, ...change });
  expect(report).toHaveBeenCalledTimes(events);
});
