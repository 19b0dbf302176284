import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { DevTools } from "@/desktop/chromium/devTools";

test("a message without end, such as a page's line for the console, costs neither those behind it nor its caller the answer", async () => {
  const [input, output] = [new PassThrough({ highWaterMark: 2 ** 30 }), new PassThrough()];
  const faults: unknown[] = [];
  const { browser } = new DevTools(input, output, (fault) => faults.push(fault));
  const answers = [browser.send("Browser.getVersion"), browser.send("Browser.getVersion")];
  const part = Buffer.alloc(2 ** 20, "\\u0001");
  for (const start of ['{"method":"Runtime.consoleAPICalled","params":"', '{"id":1,"result":"']) {
    input.write(start);
    for (let size = 0; size < 600; size++) input.write(part);
    input.write('"}\0');
  }
  input.write('{"id":2,"result":{"product":"browser"}}\0');
  await expect(answers[0]).rejects.toThrow("too long");
  await expect(answers[1]).resolves.toEqual({ product: "browser" });
  expect(faults).toEqual([]);
});
