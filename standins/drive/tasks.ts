import { randomUUID } from "node:crypto";
import { DriveResult } from "@/common/wire/results";
import { Refusal, type Member } from "../company/company";
import { treeOf, type Entry } from "../company/space";
import type { World } from "../world";
import { memberEndpoint, type Endpoints } from "./endpoint";
import { describeFile } from "./records";

const entriesEachMs = 2;

type Task = {
  readonly by: Member;
  readonly done: readonly Entry[];
  readonly failed: readonly Entry[];
  readonly startedAtMs: number;
  readonly endsAtMs: number;
};

/** Long copies and moves: carried out at once, reported as finished only after a time that grows with their size. */
export class Tasks {
  private readonly tasks = new Map<string, Task>();

  start(by: Member, done: readonly Entry[], failed: readonly Entry[]): string {
    const id = randomUUID();
    const count = done.reduce((sum, entry) => sum + [...treeOf(entry)].length, 0);
    this.tasks.set(id, { by, done, failed, startedAtMs: Date.now(), endsAtMs: Date.now() + count / entriesEachMs });
    return id;
  }

  find(by: Member, id: string): Task {
    const task = this.tasks.get(id);
    if (task?.by !== by) throw new Refusal(DriveResult.noSuchFile, `no task ${id}`);
    return task;
  }
}

const taskFields = { vid: "id", corp_id: "id", task_id: "text" } as const;

export function taskEndpoints(world: World, tasks: Tasks): Endpoints {
  return {
    "disk/querytaskresult": memberEndpoint(taskFields, ({ task_id: id = "" }, member) => {
      const { done, failed, startedAtMs, endsAtMs } = tasks.find(member, id);
      if (endsAtMs > Date.now()) return { finish: false, err_code: 0, ctime: Math.floor(startedAtMs / 1000) };
      const describe = (entry: Entry): object => describeFile(world, member, entry);
      return {
        finish: true,
        err_code: done.length === 0 && failed.length > 0 ? DriveResult.holdsForbidden : 0,
        files: done.map(describe),
        ctime: Math.floor(startedAtMs / 1000),
        etime: Math.floor(endsAtMs / 1000),
        affected: done.length,
        copy_fail_files: failed.map(describe),
      };
    }),
  };
}
