import { gunzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type { ClientReport } from "@/common/wire/reports";
import type { SeenRequest } from "../standins/journal";
import { invokeFrom, startForTest } from "./nimbra";

test("usage, failures, crashes and logs arrive where they belong, and no session key with them", async (context) => {
  const { control, mainWindow } = await startForTest(context);
  await mainWindow.locator("#commonSpaceItem0").waitFor();
  /** Waits for the first report of that kind that has the text in it. */
  const arrival = async (peer: "drive" | "reports", name: string, text: string): Promise<unknown> => {
    const find = async () =>
      (await control.requests({ peer, name })).find(({ sent, answer }) => {
        return /^(?:0|status 200)$/.test(answer) && JSON.stringify(sent).includes(text);
      });
    await expect.poll(find, { timeout: 20_000, message: `${name} with ${text}` }).toBeDefined();
    return (await find())?.sent;
  };
  await arrival("drive", "disk/reportadminlog", '"log_type":"3"');
  for (const kind of ["main", "node", "render"]) {
    const { items } = (await arrival("drive", "disk/clientreport", `\\"${kind}\\`)) as { items: string };
    const records = (JSON.parse(items) as ClientReport[]).map(({ record }) => record);
    expect(records).toContainEqual(expect.objectContaining({ itemname: "memory_rss" }));
  }

  await invokeFrom(mainWindow, "LoginManager.reportLoginInfoToLumiq", "nimbra_login_c", {}, true);
  await arrival("reports", "usage", "nimbra_login_c");
  expect(await invokeFrom(mainWindow, "LoggerUploaderServer.upload")).toMatchObject({ head: { ret: 0 } });
  await arrival("drive", "disk/upload", "vaultry.");

  await mainWindow.evaluate("setTimeout(() => { throw new Error('broken, skey=0123456789abcdef'); })");
  expect(await arrival("reports", "fault", "broken, skey=***")).toMatchObject({ project: "1834" });
  const devTools = await mainWindow.context().newCDPSession(mainWindow);
  devTools.send("Page.crash").catch(() => {});
  expect(await arrival("reports", "crash", "nimbra")).toMatchObject({ processType: "render" });

  const requests = await control.requests();
  const uploads = requests.filter(({ name }) => name === "disk/upload").map(({ sent }) => sent as { file_content: string });
  const logs = uploads.map(({ file_content: content }) => gunzipSync(Buffer.from(content, "base64")).toString());
  const reports = requests.filter(({ peer, name }) => peer === "reports" || name === "disk/clientreport");
  const isUnsound = ({ refusal, peer, cookies: sent }: SeenRequest) => refusal !== "" || (peer === "reports" && sent["cookie"]);
  expect(reports.filter(isUnsound)).toEqual([]);
  const left = logs.join() + JSON.stringify(reports.map(({ sent }) => sent));
  const { cookies = {} } = requests.find(({ name }) => name === "disk/spacemgr") ?? {};
  const secrets = Object.entries(cookies).filter(([name]) => /skey|sid|ticket/.test(name));
  expect(secrets.length).toBeGreaterThan(2);
  for (const [name, secret] of secrets) expect(left.includes(secret), name).toBe(false);
});
