/*
 * Checks what the reporter sends when three downloads end in one COMPLETE, one of them a copy
 * saved elsewhere. A bare `Events` takes the manager's place and mocks receive the reports and
 * requests, so the test emits START and COMPLETE by hand, on a clock that it moves itself.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { fileItem } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { Download } from "@/node/service/transfer/Download";
import { MissionLogReporter } from "@/node/service/transfer/MissionLogReporter";
import { Events } from "@/common/events";
import type { MissionEvents } from "@/node/service/transfer/missionEvents";

const signedIn = { corpId: "1", vid: "7", identity: { corp_id: "1", vid: "7" }, signal: new AbortController().signal };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a finished download tells its speed and marks the files of a folder together, but no copy saved elsewhere", async () => {
  const items: string[] = [];
  const post = vi.fn(async () => ({ body: {} }));
  const recordOperation = vi.fn(async () => {});
  const tellHolder = vi.fn(async () => {});
  const manager = new Events<MissionEvents>();
  new MissionLogReporter({
    signIn: { ...signedIn, rest: { post } } as never,
    reports: { oss: ({ itemname }) => void items.push(itemname), moniter: () => {} },
    recent: { recordOperation },
    tellHolder,
  }).initEventListener(manager);
  // The index becomes the row's id. The reporter keeps its start records by that id, so equal ones
  // would overwrite each other.
  const missions = ["a", "b", "copy"].map(
    (name, local_id) => new Download(fileItem(name, { local_id, size: "10000000", isSaveAs: Number(name === "copy") })),
  );
  for (const mission of missions) {
    mission.want({}, true);
    manager.emit(MSG_MISSION.START, mission);
    mission.arrive();
  }
  // 10,000,000 bytes in 10,000 ms give 10,000,000 / (10,000 * 1000), the 1.00 expected below.
  vi.advanceTimersByTime(10_000);
  manager.emit(MSG_MISSION.COMPLETE, missions);
  await vi.waitFor(() => expect(post).toHaveBeenCalledOnce());
  expect(items.filter((name) => name === "file_operate_download_speed##1.00")).toHaveLength(3);
  const [, form] = post.mock.calls[0] as unknown[];
  expect(form).toMatchObject({ func: Vorlix_NewFileMgrFunc.kReportFileMarkSync, file_ids: ["a", "b"] });
  // The saved copy counts here, although it is neither marked nor told to holders.
  expect(recordOperation).toHaveBeenCalledTimes(3);
  expect(tellHolder.mock.calls).toEqual([["a"], ["b"]]);
});
