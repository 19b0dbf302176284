import { expect, test } from "vitest";
import type { MessageBox } from "@/common/contract/mainService";
import { DriveBoxes } from "@/node/service/sync/DriveBoxes";

test("of all names that can't go up the member hears, also of those that come while a message is open", async () => {
  const named: unknown[] = [];
  let answer = (): void => {};
  const ask = (_call: string, [, box]: [null, MessageBox]): Promise<void> => {
    named.push(box.values);
    return new Promise((resolve) => (answer = resolve));
  };
  const boxes = new DriveBoxes(ask as never, { holds: () => false, describe: (path) => path });
  boxes.showForNames(["/drive/资料/a.", "/drive/资料/b."]);
  await expect.poll(() => named).toEqual([{ x: "资料/a.\n资料/b." }]);
  // "b." was told of in the first call and is filtered out, so only "c." is left for the second
  // box.
  boxes.showForNames(["/drive/资料/b.", "/drive/资料/c."]);
  answer();
  await expect.poll(() => named).toEqual([{ x: "资料/a.\n资料/b." }, { x: "资料/c." }]);
});

test("one box asks about all new entries that came together: of many it names the folders", async () => {
  const named: unknown[] = [];
  const ask = async (_call: string, [, box]: [null, MessageBox]): Promise<void> =>
    void named.push((box.values as { x: string }).x);
  const boxes = new DriveBoxes(ask as never, { holds: () => false, describe: (path) => path });
  const files = (folder: string, count: number): readonly string[] =>
    Array.from({ length: count }, (_, at) => `${folder}/${at}.txt`);
  await boxes.askWhetherOpen(files("/drive/资料", 5));
  await boxes.askWhetherOpen([...files("/drive/资料/薪资", 500), "/drive/资料/k 2.txt"]);
  // Nine folders are more than five lines, so grouping climbs one level, where all 27 files share
  // 薪资.
  await boxes.askWhetherOpen(files("/drive/资料/薪资", 9).flatMap((year) => files(year, 3)));
  expect(named).toEqual([
    "资料/0.txt\n资料/1.txt\n资料/2.txt\n资料/3.txt\n资料/4.txt",
    "薪资/0.txt … (500)\n资料/k 2.txt",
    "薪资/0.txt/0.txt … (27)",
  ]);
});
