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
  boxes.showForNames(["/drive/资料/b.", "/drive/资料/c."]);
  answer();
  await expect.poll(() => named).toEqual([{ x: "资料/a.\n资料/b." }, { x: "资料/c." }]);
});
